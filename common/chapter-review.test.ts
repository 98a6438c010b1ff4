import { expect, it } from 'vitest';
import {
  type ChapterReviewSnapshot,
  chapterReviewChanges,
  isOutdatedPending,
  isOutdatedSummary,
  markOutdatedPending,
  markOutdatedSummary,
  pad3,
} from './chapter-review';

const none: ChapterReviewSnapshot = {
  audit: null,
  auditReview: null,
  summary: null,
  pending: null,
  settlementReview: null,
};
const marksOf = (snapshot: Partial<ChapterReviewSnapshot>) =>
  chapterReviewChanges(12, { ...none, ...snapshot }).map((change) => change.path);

const AUDIT = '写作任务/第012章-审稿待复核.md';
const SETTLEMENT = '章节结算/第012章-结算待复核.md';
const SUMMARY = '章节结算/第012章-摘要.md';
const PENDING = '章节结算/第012章-待确认.json';

it('writes chapter numbers with at least three digits', () => {
  expect([7, 1234, -3, 12.9].map(pad3)).toEqual(['007', '1234', '000', '012']);
});

it.each([
  ['an unsettled chapter', {}, []],
  ['an empty audit result', { audit: '' }, [AUDIT]],
  ['a known audit mark', { audit: '{}', auditReview: '' }, []],
  ['an empty summary', { summary: '' }, []],
  ['everything', { audit: '{}', summary: '前情', pending: '坏的' }, [AUDIT, SETTLEMENT, SUMMARY, PENDING]],
  ['a known settlement mark', { summary: '前情', settlementReview: '' }, [SUMMARY]],
  [
    'marked texts',
    { summary: markOutdatedSummary('前情'), pending: markOutdatedPending('{}') },
    [SETTLEMENT],
  ],
])('marks what %s has', (_, snapshot, expected) => {
  expect(marksOf(snapshot)).toEqual(expected);
});

it('marks a text once and keeps the old one whole', () => {
  const summary = markOutdatedSummary('# 摘要\r\n');
  expect(summary).toBe('> 本章正文已修改，原结算摘要和台账需要重新核对。请重新结算本章。\n\n# 摘要\r\n');
  expect(markOutdatedSummary(summary)).toBe(summary);

  const pending = markOutdatedPending('{"章":1}');
  expect(pending).toBe(
    '{"_nimbraOutdatedChapterResult":true,"说明":"正文已修改，这份待确认结算结果已过期，请重新生成结算结果。","原结果":"{\\"章\\":1}"}',
  );
  expect(markOutdatedPending(pending)).toBe(pending);
});

it('takes nothing else for a mark', () => {
  expect([null, '', '前情'].some(isOutdatedSummary)).toBe(false);
  expect([null, '', 'null', '1', '{', '{"_nimbraOutdatedChapterResult":1}'].some(isOutdatedPending)).toBe(
    false,
  );
});
