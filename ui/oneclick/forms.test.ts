import { afterEach, expect, test, vi } from 'vitest';
import { batchPreview, planEndWithin } from './batch-form';
import { describeGroup, groupByChapter } from './chapter-groups';
import { appendExtra, draftKey, hasChosenPreset, loadBackfillDraft, loadDraft } from './drafts';
import { chapterJobs, settleJobs } from './run-jobs';
import type { OneClickRun } from './run-model';
import { progressLabel } from './run-texts';
import { buildSynopsisAssistPrompt } from './synopsis-assist';
import { MemoryStorage, makeRun, WS } from './testing';

afterEach(() => vi.unstubAllGlobals());

test('a draft that was typed comes back, cut to what the form takes', () => {
  const storage = new MemoryStorage();
  vi.stubGlobal('localStorage', storage);
  expect(loadDraft(WS)).toEqual({
    synopsis: '',
    presetId: '',
    extra: '',
    reviewGate: true,
    hookPlan: false,
  });
  expect(hasChosenPreset(draftKey(WS))).toBe(false);

  storage.setItem(draftKey(WS), JSON.stringify({ synopsis: '雨'.repeat(1500), presetId: 'own', extra: 7 }));
  expect(loadDraft(WS)).toMatchObject({ synopsis: '雨'.repeat(1000), presetId: 'own', extra: '' });
  // Older drafts do not say so.
  expect(hasChosenPreset(draftKey(WS))).toBe(true);
  storage.setItem(draftKey(WS), '{');
  expect([loadDraft(WS).presetId, hasChosenPreset(draftKey(WS))]).toEqual(['', false]);

  storage.setItem(`nimbra.backfillDraft.v1:${WS}`, JSON.stringify({ tail: 7 }));
  expect(loadBackfillDraft(WS).tail).toBe(5);
  expect([appendExtra(' ', '快一点'), appendExtra('a'.repeat(595), '快一点，再快').length]).toEqual([
    '快一点',
    600,
  ]);
});

test('the file decides whether the latest chapter is settled, and until then the statistics', () => {
  const stats = { chapters: 10, currentChapter: 10, unsettled: [10] };
  const first = (settled: boolean | null) => batchPreview(stats, {}, 3, settled);
  expect(first(null)).toEqual({ from: 11, count: 3, settleFirst: 10 });
  expect(first(true)).toEqual({ from: 11, count: 3 });
  expect(batchPreview({ ...stats, chapters: 0 }, {}, 3, null)).toBeNull();
});

test.each([
  [true, 30, 31, 30],
  [true, 30, 30, null],
  [true, 0, 5, null],
  [false, 3, 5, null],
])('plans are known %s up to chapter %i, the batch ends with %i', (known, planned, last, end) => {
  expect(planEndWithin({ known, planned }, last)).toBe(end);
});

test('a batch is told chapter by chapter', () => {
  const finish = (kind: string) => (kind === 'ch-revise' ? 'skipped' : 'done');
  const first = settleJobs(1).map((job) => ({ ...job, status: 'done' as const }));
  const second = chapterJobs(2).map((job) => ({ ...job, status: finish(job.kind) }) as typeof job);
  const [plan, ...rest] = chapterJobs(3);
  const run = makeRun([...first, ...second, { ...plan!, status: 'running' }, ...rest], { state: 'running' });
  const tell = (now: OneClickRun) =>
    groupByChapter(now.jobs).map((group) => {
      const { heading, state, look } = describeGroup(group, now);
      return [heading, state, look].join(' ');
    });
  expect(tell(run)).toEqual(['第 1 章（先结算） 做完 done', '第 2 章 做完 done', '第 3 章 场景规划 active']);
  expect(tell({ ...run, state: 'paused' })[2]).toBe('第 3 章 场景规划（停在这一步） paused');

  const since = (seconds: number) => ({ ...run, updatedAt: 100_000 - seconds * 1000 });
  expect([89, 29].map((seconds) => progressLabel(since(seconds), 100_000))).toEqual([
    '正在：第 3 章 · 场景规划 · 1 分钟',
    '正在：第 3 章 · 场景规划',
  ]);
});

test('the assistant is told what the author leans to, in the wording that the book has chosen', () => {
  const title = '夜雨';
  expect(buildSynopsisAssistPrompt({ title })).toContain('作者目前没有任何倾向');
  expect(buildSynopsisAssistPrompt({ title, genreHint: '悬疑', extra: ' ' })).toContain('不是限定）：悬疑。');
  const variantBody = '《{{title}}》{{minChars}}–{{maxChars}} {{other}}';
  expect(buildSynopsisAssistPrompt({ title, variantBody })).toBe('《夜雨》30–1000 {{other}}');
});
