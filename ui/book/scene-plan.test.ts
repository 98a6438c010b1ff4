import { expect, test } from 'vitest';
import { type PlanningReviewItem, reviewEvidenceError } from './planning-review';
import {
  emptyChapterPlan,
  loadChapterPlan,
  normalizeChapterPlan,
  PLAN_TEXT_BUDGET,
  parsePlanningDocument,
  planBudgetError,
  planningText,
  saveChapterPlan,
  saveConfirmedPlanningReview,
} from './scene-plan';

function storage() {
  const kept = new Map<string, string>();
  return {
    getItem: (key: string) => kept.get(key) ?? null,
    setItem: (key: string, value: string) => void kept.set(key, value),
  };
}

test('a stored plan keeps what is sound', () => {
  const stored = {
    version: 1,
    form: 'poem',
    problems: ['scenes', 'typing', 'scenes', 3],
    selections: { write: ['M01', 'M01'], audit: 'M02', other: [] },
    scenes: '一',
    adopted: 'true',
    review: { confirmedAt: '', items: [] },
  };
  expect(normalizeChapterPlan(stored)).toEqual({
    ...emptyChapterPlan(),
    problems: ['scenes'],
    selections: { write: ['M01'] },
    scenes: '一',
  });
  expect(normalizeChapterPlan({ ...stored, version: 2 })).toEqual(emptyChapterPlan());
  expect(loadChapterPlan('w', 1, { ...storage(), getItem: () => '{' })).toEqual(emptyChapterPlan());
});

test('a plan that could not be stored is not called stored', () => {
  const full = {
    ...storage(),
    setItem() {
      throw new Error('QuotaExceeded');
    },
  };
  expect(saveChapterPlan('w', 1, emptyChapterPlan(), full)).toBe(false);
  expect(saveChapterPlan('w', 1.5, emptyChapterPlan(), storage())).toBe(false);
  expect(saveChapterPlan('w', 1, emptyChapterPlan(), storage())).toBe(true);
});

test('only an adopted plan reaches the prompts, and none is cut to fit', () => {
  const plan = { ...emptyChapterPlan(), knowledge: ' 师父知情 ' };
  expect(planningText(plan)).toBe('');
  expect(planningText(plan, false)).toBe('### 知情\n师父知情');
  expect(planBudgetError(plan)).toBeNull();
  expect(planBudgetError({ ...plan, scenes: '场'.repeat(PLAN_TEXT_BUDGET) })).toContain('超过 18000 字');
});

const HEADINGS = '## 场景\n|一|\n## 期待\n## 细目\n等\n## 知情\n';

test.each([
  ['three sections', `前言\n${HEADINGS}`, { scenes: '|一|', expectations: '## 细目\n等', knowledge: '' }],
  ['just short enough', HEADINGS.padEnd(PLAN_TEXT_BUDGET), expect.objectContaining({ scenes: '|一|' })],
  ['too long', HEADINGS.padEnd(PLAN_TEXT_BUDGET + 1), '规划超过 18000 字，请先精简，不能截断场景表。'],
  ['a heading twice', `${HEADINGS}## 场景`, '规划重复出现「场景」小节'],
  [
    'a heading without a blank',
    HEADINGS.replace('## 场景', '##场景'),
    '规划需要包含「## 场景」「## 期待」「## 知情」三个小节。',
  ],
  ['no scenes', HEADINGS.replace('|一|', ''), '场景规划为空'],
])('a plan file with %s', (_, text, expected) => {
  const read = () => {
    try {
      return parsePlanningDocument(text);
    } catch (error) {
      return (error as Error).message;
    }
  };
  expect(read()).toEqual(expected);
});

const BODY = '他拔出\n长剑，当众 亮明身份。';
const item = (changes: Partial<PlanningReviewItem> = {}): PlanningReviewItem => ({
  expectation: '亮明身份',
  status: 'fulfilled',
  actual: '当众亮剑',
  evidence: '拔出长剑，当众亮明',
  ...changes,
});

test.each([
  [item(), false, null],
  [item({ status: 'pending', evidence: '' }), false, null],
  [item({ status: 'pending' }), true, '正文已截断，无法判断整章仍待兑现'],
  [item({ evidence: '剑'.repeat(41) }), false, '需要不超过40字的正文短证据'],
  [item({ evidence: '收剑入鞘' }), false, '短证据没有在本章正文中找到'],
  [item({ actual: ' ' }), false, '需要写明实际变化'],
])('the evidence of %j (cut: %s)', (reviewed, truncated, error) => {
  expect(reviewEvidenceError(reviewed, BODY, truncated)).toBe(error);
});

test('a review is stored whole or not at all', () => {
  const kept = storage();
  const result = { chapter: 7, planningReview: [item(), item({ evidence: '没有' })] };
  const confirm = (indices: number[], comparedWith = planningText(loadChapterPlan('w', 7, kept))) =>
    saveConfirmedPlanningReview({
      workspaceId: 'w',
      chapter: 7,
      result,
      indices: new Set(indices),
      body: BODY,
      bodyTruncated: false,
      comparedWith,
      confirmedAt: '2026',
      storage: kept,
    });
  expect(confirm([])).toEqual({ saved: false, items: [], errors: [] });
  expect(confirm([0]).errors).toEqual(['本章规划尚未由作者采用，不能确认规划复盘']);

  saveChapterPlan('w', 7, { ...emptyChapterPlan(), scenes: '一', adopted: true }, kept);
  expect(confirm([0, 1, 2]).errors).toEqual(['复盘第 2 项：短证据没有在本章正文中找到', '复盘第 3 项不存在']);
  expect(confirm([0], '### 场景\n旧的').errors).toEqual(['本章规划已经变化，请重新生成对照并复核后确认']);
  expect(loadChapterPlan('w', 7, kept).review).toBeUndefined();
  expect(confirm([0], '### 场景\n一')).toEqual({ saved: true, items: [item()], errors: [] });
  expect(loadChapterPlan('w', 7, kept).review).toEqual({ confirmedAt: '2026', items: [item()] });
});
