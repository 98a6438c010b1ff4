import { expect, test } from 'vitest';
import { modelRefOf } from '../../common/model-ref';
import { hashText, progressOf } from '../oneclick/job-run';
import {
  autoRepair,
  confirmCard,
  createRun,
  pickSeed,
  reassemble,
  redraftCard,
  rewriteSection,
  type ShortJob,
  type ShortRun,
  shortSectionWords,
} from './run-model';
import { pauseRestored, sanitizeRun } from './run-storage';

const INPUT = { workspaceId: 'ws', title: '雨夜', idea: '一个想法', targetWords: 8000 };
const finished = (run: ShortRun): ShortRun => ({
  ...run,
  state: 'done',
  finishedAt: 5,
  jobs: run.jobs.map((job) => ({ ...job, status: 'done', attempts: 2, note: '好' })),
});
const open = (run: ShortRun) => run.jobs.filter(({ status }) => status === 'pending').map(({ id }) => id);

test.each([
  [6000, 6, 1000, 10],
  [8000, 8, 1000, 12],
  [12000, 10, 1200, 14],
  [20000, 12, 1667, 16],
  [9000, 8, 1000, 12],
])('%i words make %i sections of %i words', (targetWords, sections, each, jobs) => {
  const run = createRun({ ...INPUT, targetWords }, 1);
  expect([run.sectionCount, shortSectionWords(run.targetWords, run.sectionCount)]).toEqual([sections, each]);
  expect(progressOf(run).total).toBe(jobs);
  const withSeed = createRun({ ...INPUT, targetWords, idea: '  ' }, 1);
  expect(withSeed.jobs[0]?.id).toBe('seed');
  expect(withSeed.seedReviewed).toBe(false);
  expect(progressOf(withSeed).total).toBe(jobs + 1);
});

test('a job that is done again takes only what follows from it along', () => {
  const run = finished(createRun(INPUT, 1));
  const again = rewriteSection(run, 3, 9, ' 冷一点 ');
  expect(open(again)).toEqual(['write:3', 'audit', 'revise', 'assemble']);
  expect(again).toMatchObject({ state: 'running', updatedAt: 9 });
  expect(again).not.toHaveProperty('finishedAt');
  expect(again.jobs[3]).toEqual({
    id: 'write:3',
    kind: 'write',
    title: '第 3 节 · 写正文',
    status: 'pending',
    attempts: 2,
    resultPath: '短篇/雨夜/节/03.md',
    section: 3,
    authorNote: '冷一点',
  });
  expect(open(reassemble(run, 9))).toEqual(['assemble']);
  expect(rewriteSection(run, 99, 9)).toBe(run);
});

test('a job is mended once; a new card gives every job its chance again', () => {
  const repaired = autoRepair(createRun(INPUT, 1), 'card', 2, '少一节')!;
  expect(repaired.jobs[0]?.retryNote).toBe('少一节');
  expect(autoRepair(repaired, 'card', 3)).toBeNull();
  expect(redraftCard(repaired, '重来', 3)).toBe(repaired);
  const redrafted = redraftCard({ ...repaired, state: 'review' }, ' 重来 ', 3);
  expect(redrafted).toMatchObject({ reviewNote: '重来', repairUsed: [], state: 'running' });
  expect(confirmCard(redrafted, 4)).toBe(redrafted);
});

test('a picked topic gives a title only where there is none', () => {
  const picked = { idea: ' 新想法 ', title: '长'.repeat(70), genreName: '悬疑' };
  const untitled = pickSeed(createRun({ ...INPUT, title: '' }, 1), picked, 2);
  expect(untitled).toMatchObject({ idea: '新想法', title: '长'.repeat(60), genreName: '悬疑' });
  expect(pickSeed(createRun(INPUT, 1), picked, 2).title).toBe('雨夜');
});

test('a stored run comes back as it was; what is damaged in it is left out', () => {
  const run = createRun(
    { ...INPUT, writeModel: { providerId: 'p', modelId: 'm' }, tagNames: ['甲', '甲'] },
    1,
  );
  expect(sanitizeRun(JSON.parse(JSON.stringify(run)))).toEqual(run);
  const damaged = {
    ...run,
    state: 'waiting',
    targetWords: 9000,
    pause: { reason: 'gate', message: '' },
    jobs: [{ id: 'x', kind: 'ladder', status: 'done' }, run.jobs[0]],
  };
  const read = sanitizeRun(damaged)!;
  expect(read).toMatchObject({ state: 'paused', targetWords: 9000, jobs: [run.jobs[0]] });
  expect(read).not.toHaveProperty('pause');
  expect(sanitizeRun({ ...run, jobs: damaged.jobs.slice(0, 1) })).toBeNull();
});

test.each<[Partial<ShortRun>, Partial<ShortJob>, string]>([
  [{ cloudRunId: 'r' }, {}, '接回已有的云端写作'],
  [{}, {}, '上一步是否完成无法确认'],
  [{}, { status: 'pending' }, '上一轮可能没有做完'],
])('after a restart a run waits and says why: %j %j', (patch, jobPatch, said) => {
  const run = createRun(INPUT, 1);
  const job: ShortJob = { ...run.jobs[0]!, status: 'running', preHash: null, ...jobPatch };
  const restored = pauseRestored({ ...run, ...patch, jobs: [job] }, 2);
  expect(restored).toMatchObject({ state: 'paused', pause: { reason: 'restart' } });
  expect(restored.pause?.message).toContain(said);
});

test('texts and model keys are read as they are stored', () => {
  expect(['', 'abc', 'akd'].map(hashText)).toEqual(['811c9dc5:0', '1a47e90b:3', 'd368b73:3']);
  expect(['', 'p', '/m', 'p/'].map(modelRefOf)).toEqual([null, null, null, null]);
  expect(modelRefOf('p/a/b')).toEqual({ providerId: 'p', modelId: 'a/b' });
});
