import { expect, test } from 'vitest';
import type { Annotation } from '../../common/records/annotation';
import { diffLines, diffStat, notAppliedText } from './proposals';
import { cardLines, countOf, shownAnnotations } from './review-list';

test('a diff is told by the start of its lines', () => {
  const diff = ['--- a', '+++ b', '@@ -1 +1 @@', '-雨', '+雪', '+', ' 夜', '---- 破折号', ''].join('\n');
  expect(diffLines(diff).map(({ kind }) => kind.slice(2))).toEqual(
    'hunk hunk hunk del add add ctx del ctx'.split(' '),
  );
  expect(diffStat(diff)).toEqual({ add: 2, del: 2 });
});

test('a decision that was answered may still not be applied', () => {
  expect(notAppliedText({ state: 'applied' })).toBe(null);
  expect(notAppliedText({ errorCode: 'PROPOSAL_EXPIRED' })).toBe('提案已过期');
  expect(notAppliedText({ errorCode: 'NEW_ONE' })).toBe('未能应用（NEW_ONE）');
});

test('the stream of annotations is filtered, sorted and counted', () => {
  const stream = (['pending', 'rejected', 'pending'] as const).map(
    (status, at) => ({ id: `${at}`, status, createdAt: `2026-01-0${at + 1}` }) as Annotation,
  );
  const ids = (...order: [Parameters<typeof shownAnnotations>[1], boolean]) =>
    shownAnnotations(stream, ...order).map(({ id }) => id);
  expect([ids('all', false), ids('pending', true)]).toEqual([
    ['2', '1', '0'],
    ['0', '2'],
  ]);
  expect([countOf(stream, 120, 'all'), countOf(stream, 0, 'all'), countOf(stream, 120, 'pending')]).toEqual([
    120, 3, 2,
  ]);
  const lines = (startLine: number, endLine: number) => cardLines({ startLine, endLine });
  expect([lines(0, 0), lines(12, 12), lines(4, 9)]).toEqual(['整个文件', 'L12', 'L4-9']);
});
