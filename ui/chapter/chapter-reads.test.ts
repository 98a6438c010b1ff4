import { expect, test } from 'vitest';
import { createChapterReads } from './chapter-reads';
import type { FlowDeps } from './flow-core';
import { type ChapterFlowInput, type FlowState, initialFlow } from './flow-state';

test('what the author has picked for revision stays picked when the chapter is checked again', () => {
  let state: FlowState = { ...initialFlow(), chapter: 1, draftText: '渡口没有人。' };
  const put = (patch: Partial<FlowState>) => {
    state = { ...state, ...patch };
  };
  const input = { profile: {} } as ChapterFlowInput;
  const around = { deps: {} as FlowDeps, input: () => input, state: () => state, set: put, put };
  const reads = createChapterReads({ ...around, draftPath: () => '', isAlive: () => false });
  const picked = () => [...state.pickedLocal].sort();
  reads.follow();
  expect(state.findings.map(({ id, severity }) => `${id} ${severity}`)).toEqual([
    'length-range bad',
    'length-tiny bad',
    'no-title info',
  ]);
  expect(picked()).toEqual(['length-range', 'length-tiny']);
  put({ pickedLocal: new Set(['length-range', 'no-title']), must: '船要来' });
  reads.follow();
  expect(picked()).toEqual(['length-range', 'no-title']);
  put({ draftText: '# 第1章\n渡口没有人。' });
  reads.follow();
  expect(picked()).toEqual(['length-range']);
  // The length that the book wishes for now was not meant for a finished chapter.
  put({ summaryOk: true });
  reads.follow();
  expect(state.findings.map(({ id }) => id)).toEqual(['length-tiny']);
});
