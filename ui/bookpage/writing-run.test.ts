import { expect, test } from 'vitest';
import type { OneClickJob, OneClickRun } from '../oneclick/run-model';
import { makeRun } from '../oneclick/testing';
import { consoleStatus, fmtClock, wordsDelta } from './writing-run';

const job = (ch: number | undefined, status: OneClickJob['status'], more: Partial<OneClickJob> = {}) => ({
  title: `第 ${ch} 章`,
  kind: 'ch-write' as const,
  ch,
  status,
  ...more,
});

const run = ({
  jobs = [],
  ...fields
}: Partial<Omit<OneClickRun, 'jobs'>> & { jobs?: readonly Partial<OneClickJob>[] }) =>
  makeRun(jobs, { mode: 'batch', state: 'running', startedAt: 1_000, ...fields });

test('a run over several chapters says where it is and how long the step takes', () => {
  const jobs = [
    job(11, 'done'),
    job(11, 'skipped'),
    job(12, 'running', { startedAt: 50_000 }),
    job(13, 'pending'),
  ];
  expect(consoleStatus(run({ jobs, batch: { from: 11, count: 3 } }), 60_000)).toEqual({
    modeLabel: '按批连写',
    tone: 'run',
    stateLabel: '进行中',
    current: { title: '第 12 章', kind: 'ch-write', ch: 12, elapsedMs: 10_000 },
    done: 2,
    total: 4,
    chapter: { index: 2, total: 3, ch: 12 },
    totalElapsedMs: 59_000,
  });
});

test('a step without a chapter keeps the place of the last one', () => {
  const jobs = [job(8, 'done'), job(9, 'done'), job(undefined, 'pending')];
  expect(consoleStatus(run({ jobs }), 0)).toMatchObject({
    current: { ch: null, elapsedMs: 0 },
    chapter: { index: 2, total: 2, ch: 9 },
    totalElapsedMs: 0,
  });
  expect(consoleStatus(run({ jobs, mode: 'oneclick' }), 0).chapter).toBeNull();
});

test.each([
  [{ state: 'paused', pause: { reason: 'gate', message: '看看正文' } }, '等你看一下：看看正文'],
  [{ state: 'paused', pause: { reason: 'user', message: '你暂停了。' } }, '已暂停：你暂停了。'],
  [{ state: 'paused' }, '已暂停'],
  [{ state: 'review' }, '等你确认成长阶梯'],
  [{ state: 'done', finishedAt: 5_000, jobs: [job(1, 'pending')] }, '已完成'],
] as const)('the state of %j', (fields, label) => {
  const status = consoleStatus(run(fields), 9_000);
  expect(status.stateLabel).toBe(label);
  if (fields.state === 'done') expect(status).toMatchObject({ current: null, totalElapsedMs: 4_000 });
});

test('the words of the last minute take two measurements', () => {
  const samples = [
    { at: 0, words: 100 },
    { at: 50_000, words: 400 },
    { at: 100_000, words: 350 },
  ];
  expect(wordsDelta(samples, 100_000)).toBe(-50);
  expect(wordsDelta(samples.slice(0, 2), 100_000)).toBeNull();
});

test.each([
  [3_725_000, '1:02:05'],
  [59_999, '0:59'],
  [600_000, '10:00'],
  [-5, '0:00'],
])('%d ms on the clock', (ms, text) => {
  expect(fmtClock(ms)).toBe(text);
});
