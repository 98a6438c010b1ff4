import { expect, test } from 'vitest';
import { createSnapshotCache } from './snapshot-cache';

/** A cache whose loads end when the test says so. */
function setUp(options?: Parameters<typeof createSnapshotCache>[0]) {
  const cache = createSnapshotCache<{ loadedAt: number }>(options);
  const clock = { now: 0 };
  const loads: { resolve: (snapshot: { loadedAt: number }) => void; reject: (error: Error) => void }[] = [];
  const load = () => new Promise<{ loadedAt: number }>((resolve, reject) => loads.push({ resolve, reject }));
  const fetch = (force = false) => cache.fetch('W', load, { force, now: () => clock.now });
  return { cache, clock, loads, fetch };
}

test('one load answers everyone, and its snapshot for half a minute', async () => {
  const { clock, loads, fetch } = setUp();
  const all = [fetch(), fetch(), fetch(true)];
  loads[0]!.resolve({ loadedAt: 0 });
  expect(new Set(await Promise.all(all)).size).toBe(1);
  clock.now = 29_999;
  await fetch();
  expect(loads).toHaveLength(1);
  clock.now = 30_000;
  void fetch();
  expect(loads).toHaveLength(2);
});

test('a change during a load leaves its snapshot stale, and listeners know when it ends', async () => {
  const { cache, loads, fetch } = setUp();
  const heard: boolean[] = [];
  cache.subscribe((id) => heard.push(cache.needsRefresh(id, 0)));
  const first = fetch();
  cache.invalidate('W');
  loads[0]!.resolve({ loadedAt: 0 });
  await first;
  expect(cache.peek('W')).toEqual({ loadedAt: 0 });
  expect(heard).toEqual([true, true]);
});

test('a failed load keeps the last snapshot and pauses what loads by itself', async () => {
  const { cache, clock, loads, fetch } = setUp();
  const good = fetch();
  loads[0]!.resolve({ loadedAt: 0 });
  await good;
  const bad = fetch(true);
  loads[1]!.reject(new Error('offline'));
  await expect(bad).rejects.toThrow('offline');
  expect(cache.peek('W')).toEqual({ loadedAt: 0 });
  expect([cache.isFresh('W', 1), cache.hasFailure('W')]).toEqual([false, true]);
  expect([cache.needsRefresh('W', 9_999), cache.needsRefresh('W', 10_000)]).toEqual([false, true]);
  cache.retry('W');
  expect([cache.needsRefresh('W', 1), cache.hasFailure('W')]).toEqual([true, true]);
  clock.now = 5;
  const retry = fetch(true);
  loads[2]!.resolve({ loadedAt: 5 });
  await retry;
  expect([cache.isFresh('W', 6), cache.hasFailure('W')]).toEqual([true, false]);
});

test.each([
  [true, true],
  [false, false],
])('a snapshot may stay fresh while a forced load runs: %s', async (freshWhileLoading, expected) => {
  const { cache, loads, fetch } = setUp({ freshWhileLoading });
  const first = fetch();
  loads[0]!.resolve({ loadedAt: 0 });
  await first;
  void fetch(true);
  expect(cache.isFresh('W', 1)).toBe(expected);
});
