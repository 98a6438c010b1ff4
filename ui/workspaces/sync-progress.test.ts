import { expect, test } from 'vitest';
import type { SyncStatusSnapshot } from '../../common/records/sync';
import { syncProgressOf } from './sync-progress';

const at = (phase: SyncStatusSnapshot['phase'], sessionDone = 0, sessionTotal = 0, queueLength = 0) =>
  syncProgressOf({ workspaceId: 'w1', phase, sessionDone, sessionTotal, queueLength } as SyncStatusSnapshot);

test('a run never looks empty, and never more than full', () => {
  expect(at('indexing', 0, 200, 7)).toEqual({
    percent: 3,
    parts: ['正在更新目录', '3%', '0/200 项', '队列 7'],
    file: null,
  });
  expect(at('indexing', 250, 200)?.percent).toBe(100);
});

test('a scan has counts but no end in sight', () => {
  expect(at('scanning', 10, 50)).toMatchObject({ percent: null, parts: ['正在扫描本地变更', '10/50 项'] });
});

test('nothing runs in any other phase, nor before the first report', () => {
  expect((['idle', 'paused', 'blocked', 'error'] as const).map((phase) => at(phase, 1, 2))).toEqual(
    Array(4).fill(null),
  );
  expect(syncProgressOf(undefined)).toBeNull();
});
