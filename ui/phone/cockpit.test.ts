import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { BLANK_STATS } from '../book/blank-stats';
import type { BookStats } from '../book/book-stats';
import { loadBookResources } from '../book/load-resources';
import type { BookResources } from '../book/resources';
import { bookWith } from '../book/testing';
import { useOneClick } from '../oneclick/one-click-store';
import { makeRun } from '../oneclick/testing';
import { COCKPIT_TOTAL_MAX, cockpitSnapshot, snapshotWithResourceStatus } from './cockpit';
import { createCockpitPublisher } from './cockpit-publisher';
import { startCockpitSync } from './cockpit-sync';

const statsWith = (stats: Partial<BookStats>): BookStats => ({
  ...BLANK_STATS,
  workspaceId: 'book',
  loadedAt: 0,
  ...stats,
});
const snapshotOf = (stats: Partial<BookStats>, run: ReturnType<typeof makeRun> | null = null) =>
  cockpitSnapshot({ book: '夜雨', stats: statsWith(stats), run, now: 0 });
const upTo = (count: number) => Array.from({ length: count }, (_, at) => at + 1);
const length = (value: object) => JSON.stringify(value, null, 2).length;

test('a new book is told where to begin, a backlog is counted whole', () => {
  expect(snapshotOf({})).toMatchObject({
    generatedAt: '1970-01-01T00:00:00.000Z',
    next: { key: 'plan' },
    unsettled: [],
    oneClick: null,
    todos: [{ kind: 'plan', text: '还没立项' }],
  });
  const late = snapshotOf({ chapters: 25, currentChapter: 25, unsettled: upTo(25) });
  expect(late.unsettled).toEqual(upTo(20));
  expect(late.todos[0]!.text).toMatch(/^25 章没结算/);
});

test('breakthroughs are no alert for a book without a ladder', () => {
  const growth = { ...BLANK_STATS.growth, upgradeStreak: 3 };
  expect(snapshotOf({ growth })).toMatchObject({ growth: null, alerts: [] });
  expect(snapshotOf({ growth: { ...growth, has: true } }).alerts).toEqual([
    '连续 3 章都发生了突破：放缓升级节奏，写写消化与代价',
  ]);
});

async function resourcesOf(chapters: number): Promise<BookResources> {
  const files = upTo(chapters).map((ch) => [`正文/第${ch}章_${'长'.repeat(40)}.md`, '雨'] as const);
  return loadBookResources('book', {}, bookWith(Object.fromEntries(files)));
}

test('what the phone needs least goes first when a snapshot is too long', async () => {
  const jobs = (count: number) => upTo(count).map((n) => ({ kind: 'step' as const, title: `第 ${n} 步` }));
  const resources = await resourcesOf(12);
  const whole = snapshotWithResourceStatus(snapshotOf({}), resources, true, false);
  expect(whole.resources!.chapters.map(({ ch }) => ch)).toEqual(upTo(12).reverse().slice(0, 10));

  const long = snapshotWithResourceStatus(snapshotOf({}, makeRun(jobs(300))), resources, true, false);
  expect(long.oneClick).toMatchObject({ total: 300 });
  expect(long.oneClick!.jobs).toBeUndefined();
  expect(long.resources).toBeDefined();

  let count = 1;
  while (length(snapshotOf({}, makeRun(jobs(count)))) < 13_500) count += 1;
  const base = snapshotOf({}, makeRun(jobs(count)));
  const tight = snapshotWithResourceStatus(base, resources, true, false);
  expect(tight.oneClick!.jobs).toHaveLength(count);
  expect(tight.resources!.chapters).toEqual([]);
  for (const each of [whole, long, tight]) expect(length(each)).toBeLessThan(COCKPIT_TOTAL_MAX);
});

test('resources that could not be read are said to be so, never shown as empty', async () => {
  const resources = await resourcesOf(1);
  const status = (more: Partial<BookResources>, isFresh = true, failed = false) => {
    const found = snapshotWithResourceStatus(snapshotOf({}), { ...resources, ...more }, isFresh, failed);
    return [found.resourcesReadFailed, found.resourcesEntryLimit, found.resources !== undefined];
  };
  expect(status({})).toEqual([undefined, undefined, true]);
  expect(status({}, false)).toEqual([undefined, undefined, false]);
  expect(status({}, true, true)).toEqual([true, undefined, false]);
  expect(status({ fileReadFailed: { ladder: true } })).toEqual([true, undefined, false]);
  const canonLimited = { limit: 80, omitted: 3, categories: [] };
  expect(status({ canonLimited })).toEqual([undefined, 80, false]);
});

// The writer.

beforeEach(() => void vi.useFakeTimers({ now: 0 }));
afterEach(() => void vi.useRealTimers());

const snapshot = (chapters: number, now = 0) => ({ ...snapshotOf({ chapters }), generatedAt: String(now) });

test('one book is written at most every 20 seconds, with its latest state', async () => {
  const texts: number[] = [];
  const write = async (_: string, text: string) => void texts.push(JSON.parse(text).chapters);
  const publisher = createCockpitPublisher(write);
  publisher.publish('book', snapshot(1));
  // The computer's clock is put right meanwhile.
  vi.setSystemTime(Date.now() - 3_600_000);
  await vi.advanceTimersByTimeAsync(2_000);
  publisher.publish('book', snapshot(2));
  await vi.advanceTimersByTimeAsync(5_000);
  publisher.publish('book', snapshot(3));
  await vi.advanceTimersByTimeAsync(12_999);
  expect(texts).toEqual([1]);
  await vi.advanceTimersByTimeAsync(1);
  expect(texts).toEqual([1, 3]);

  // A change that is taken back needs no writing, nor does a new time alone.
  publisher.publish('book', snapshot(4));
  publisher.publish('book', snapshot(3, 9));
  await vi.advanceTimersByTimeAsync(60_000);
  expect(texts).toEqual([1, 3]);
});

test('a snapshot that could not be written is written with the next occasion', async () => {
  let isRefused = true;
  const write = vi.fn(async () => {
    if (isRefused) throw new Error('快照等待期间数据已过期');
  });
  const publisher = createCockpitPublisher(write);
  publisher.publish('book', snapshot(1));
  await vi.advanceTimersByTimeAsync(1);
  isRefused = false;
  publisher.publish('book', snapshot(1));
  expect(write).toHaveBeenCalledTimes(2);
});

test('the phone hears how a run stands, though the book’s figures grew old before it could be written', async () => {
  const told: string[] = [];
  const book = bookWith({ '正文/第1章.md': '雨' });
  const invoke = async (channel: string, arg: { text: string }) => {
    if (channel === 'writing-job:cockpit') {
      told.push(JSON.parse(arg.text).oneClick?.state);
      return { ok: true };
    }
    return channel === 'local-agent:providers' ? null : book.invoke(channel as never, arg as never);
  };
  const sync = startCockpitSync({
    invoke: invoke as never,
    readFile: book.readFile,
    on: () => () => {},
    workspaces: () => [{ id: 'book', hostIsMe: true, localPath: '/book' } as never],
    loadProfile: () => ({}),
    bookTitle: () => '夜雨',
  });
  /** The parsers come with the first load. */
  const pass = async (ms: number) => {
    await vi.advanceTimersByTimeAsync(ms);
    await vi.dynamicImportSettled();
    await vi.advanceTimersByTimeAsync(0);
  };
  const set = (state: 'running' | 'paused') =>
    useOneClick.getState().setRun(makeRun([{ kind: 'step' }], { workspaceId: 'book', state }));
  for (const ms of [0, 3_000, 21_000]) await pass(ms);
  set('running');
  await pass(2_000);
  expect(told).toEqual([undefined, 'running']);
  set('paused');
  await pass(20_000);
  await pass(10_000);
  expect(told).toEqual([undefined, 'running', 'paused']);
  sync.dispose();
});
