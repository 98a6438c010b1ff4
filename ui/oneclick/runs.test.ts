import { expect, test } from 'vitest';
import { hashText, isEditedSince } from './job-run';
import {
  buildBatchJobs,
  buildJobs,
  insertNextBatch,
  insertReaudit,
  insertRepair,
  planBatch,
  redoLadder,
  syncWithPlan,
} from './run-jobs';
import { type OneClickJob, runChatTitle } from './run-model';
import { sanitizeRun } from './run-storage';
import { makeRun } from './testing';

const idsOf = ({ jobs }: { readonly jobs: readonly OneClickJob[] }) => jobs.map(({ id }) => id);

test('fingerprints', () => {
  expect([hashText(''), hashText('abc')]).toEqual(['811c9dc5:0', '1a47e90b:3']);
});

test('a text that only got the line ends of the computer was not edited', () => {
  const [job] = makeRun([{ leftHash: hashText('雨\n夜') }]).jobs;
  expect(['雨\n夜', '雨\r\n夜', '雨\r\n夜。'].map((text) => isEditedSince(job!, text))).toEqual([
    false,
    false,
    true,
  ]);
});

test.each([
  [{ latest: 10, targetChapters: 10 }, { error: expect.stringContaining('计划的 10 章') }],
  [
    { latest: 10, targetChapters: 12, count: 5 },
    { from: 11, count: 2 },
  ],
  [
    { latest: 10, count: 7 },
    { from: 11, count: 3 },
  ],
  [
    { latest: 10, count: 4, settledLatest: false },
    { from: 11, count: 4, settleFirst: 10 },
  ],
])('the batch after %j', (wish, plan) => {
  expect(planBatch({ settledLatest: true, count: 3, ...wish })).toEqual(plan);
});

test('an unsettled chapter is settled before the batch, and a chapter is audited again once', () => {
  const jobs = buildBatchJobs({ from: 11, count: 2, settleFirst: 10 });
  expect(idsOf({ jobs }).slice(0, 5)).toEqual([
    'ch10:settle',
    'ch10:apply',
    'ch11:plan',
    'ch11:write',
    'ch11:audit',
  ]);
  expect(jobs).toHaveLength(16);
  const again = insertReaudit(insertReaudit(makeRun(jobs), 11, 1), 11, 2);
  expect(idsOf(again).slice(5, 8)).toEqual(['ch11:revise', 'ch11:reaudit', 'ch11:check']);
  expect(again.jobs).toHaveLength(17);
});

test('the ladder stands between the steps that it is made of and those that build on it', () => {
  const keys = ['position', 'idea', 'world', 'character', 'opening'];
  const steps = keys.map((key, index) => ({ key, title: key, index, completed: index < 3 }));
  const run = makeRun(buildJobs(steps, { hookPlan: true }), { planId: 'p' });
  expect(idsOf(run)).toEqual([
    ...['synopsis', 'anchor', 'step:position', 'step:idea', 'step:world', 'ladder', 'ladder-kb'],
    ...['step:character', 'step:opening', 'hook-plan'],
  ]);
  expect(run.jobs[2]).toMatchObject({ status: 'skipped', resultPath: '立项规划/第1步-position.md' });

  const moved = syncWithPlan(
    run,
    [
      { ...steps[0]!, completed: false },
      { ...steps[3]!, completed: true },
    ],
    9,
  );
  expect([moved.jobs[2]!.status, moved.jobs[7]!.status]).toEqual(['pending', 'skipped']);
  expect(syncWithPlan(moved, steps.slice(4), 10)).toBe(moved);

  const repaired = insertRepair(insertRepair(run, 1), 2);
  expect([repaired.repairs, repaired.jobs.length]).toEqual([1, run.jobs.length + 1]);
});

test('growth goes on batch by batch, and a new ladder begins it again', () => {
  const targets = [1, 2, 3].map((ch) => ({ ch, bodyPath: `${ch}.md`, summaryPath: `s${ch}.md` }));
  const batch = (number: number, chapters: number[], status: OneClickJob['status']) =>
    ({
      id: `growth-batch:${number}`,
      kind: 'growth-batch',
      chapters,
      resultPath: `${number}.json`,
      status,
    }) as const;
  const run = (...batches: ReturnType<typeof batch>[]) =>
    makeRun([{ kind: 'ladder-backfill', id: 'ladder', status: 'done' }, ...batches, { kind: 'ladder-kb' }], {
      mode: 'backfill',
      state: 'review',
      backfill: { targets, skip: [2], tail: 3 },
    });
  const grown = insertNextBatch(run(batch(1, [1, 2], 'done')), 1);
  expect(idsOf(grown)).toEqual(['ladder', 'growth-batch:1', 'growth-batch:2', 'ladder-kb']);
  expect(insertNextBatch(grown, 2)).toBe(grown);
  const whole = run(batch(1, [1, 2], 'done'), batch(2, [3], 'done'));
  expect(insertNextBatch(whole, 2)).toBe(whole);

  const redone = redoLadder(whole, ' 慢一点 ', 3);
  expect(idsOf(redone)).toEqual(['ladder', 'growth-batch:1', 'ladder-kb']);
  expect(redone).toMatchObject({ state: 'running', ladderNote: '慢一点', backfill: { skip: [] } });
  // The file is named after the chapters, which are chosen anew.
  expect(redone.jobs[1]).not.toHaveProperty('chapters');
  expect(redone.jobs[1]).not.toHaveProperty('resultPath');
});

const stored = (patch: object) => JSON.parse(JSON.stringify({ ...makeRun([{ kind: 'anchor' }]), ...patch }));

test.each([
  [{ v: 2 }],
  [{ workspaceId: '' }],
  [{ planId: 7 }],
  [{ jobs: null }],
  [{ jobs: [{ id: 'a', kind: 'ch-foo', status: 'done' }] }],
  [{ jobs: [{ id: 'a', kind: 'anchor', status: 'failed' }] }],
])('what is no run reads as none: %j', (patch) => {
  expect(sanitizeRun(stored(patch))).toBeNull();
});

test('what is unsound in a stored run is left out', () => {
  const unknown = sanitizeRun(stored({ state: 'stopped', pause: { reason: 'crash' } }));
  expect(unknown).toMatchObject({ state: 'paused' });
  expect(unknown).not.toHaveProperty('pause');
  expect(sanitizeRun(stored({ mode: 'backfill', reviewGate: false }))?.reviewGate).toBe(true);
  const job = {
    id: 'ch1:apply',
    kind: 'ch-apply',
    status: 'pending',
    ch: 2.5,
    preHash: null,
    skills: ['', 'a', 'b', 'c', 'd', 'e', 'f', 'g'],
    applied: { newIdx: [0, -1, 1.5, 2], summary: 'yes' },
  };
  const run = sanitizeRun(stored({ jobs: [job], batch: { from: 0, count: 3 } }));
  expect(run?.jobs[0]).toEqual({
    id: 'ch1:apply',
    title: 'ch1:apply',
    kind: 'ch-apply',
    status: 'pending',
    attempts: 0,
    preHash: null,
    skills: ['a', 'b', 'c', 'd', 'e', 'f'],
    applied: { newIdx: [0, 2], opIdx: [], canonIdx: [], summary: false },
  });
  expect(run).not.toHaveProperty('batch');
});

test('the chat tells what a run is', () => {
  const batch = { from: 11, count: 3 };
  expect(runChatTitle({ bookTitle: '夜雨', mode: 'batch', batch })).toBe('按批连写 · 《夜雨》 · 第 11–13 章');
  expect(runChatTitle({ bookTitle: '', source: 'phone' })).toBe('一键成书 · 《未命名》（手机下发）');
  expect(runChatTitle({ bookTitle: '夜雨', mode: 'backfill' })).toBe('补成长阶梯 · 《夜雨》');
});
