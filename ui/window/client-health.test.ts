import { expect, test } from 'vitest';
import type { WorkspaceListItem } from '../../common/records/workspace';
import { type SyncReport, syncEntries } from '../state/sync-state';
import { clientHealth } from './client-health';

const space = (id: string, more: Partial<WorkspaceListItem> = {}) =>
  ({
    id,
    name: id,
    localPath: '/a',
    hostIsMe: true,
    online: true,
    syncStatus: null,
    ...more,
  }) as WorkspaceListItem;

const report = (workspaceId: string, phase: 'idle' | 'error' | 'blocked' | 'paused'): SyncReport =>
  ({ workspaceId, phase, message: '' }) as SyncReport;

const listed = (phase: 'idle' | 'blocked') => ({
  syncStatus: report('A', phase) as WorkspaceListItem['syncStatus'],
});

test('a folder that the list calls blocked is so until a push says more', () => {
  const workspaces = [space('A', listed('blocked'))];
  expect(clientHealth('online', syncEntries(workspaces, {}), 'idle').summary).toBe('需要处理（1）');
  const pushed = syncEntries(workspaces, { A: report('A', 'idle'), gone: report('gone', 'error') });
  expect(clientHealth('online', pushed, 'idle').summary).toBe('一切正常');
});

test('a folder that is bound and hosted here without an engine is not well', () => {
  const entries = syncEntries(
    [space('A', { online: false }), space('B', { online: false, hostIsMe: false })],
    {},
  );
  expect(entries.map(({ name, phase }) => [name, phase])).toEqual([['A', 'offline']]);
});

test('an old folder of a book that another computer hosts needs nothing', () => {
  const refused = { workspaceId: 'A', phase: 'error', code: 'HOST_ALREADY_BOUND', message: '' } as const;
  const entries = syncEntries([space('A', { hostIsMe: false })], { A: refused });
  expect(clientHealth('online', entries, 'idle').tone).toBe('ok');
});

const phases = (...all: ('idle' | 'error' | 'blocked' | 'paused')[]) =>
  syncEntries(
    all.map((_, index) => space(`书${index + 1}`)),
    Object.fromEntries(all.map((phase, index) => [`书${index + 1}`, report(`书${index + 1}`, phase)])),
  );

test('nothing is well while this computer cannot keep what it is told', () => {
  expect(clientHealth('online', [], 'idle', '磁盘已满')).toMatchObject({
    tone: 'err',
    reason: '磁盘已满，正在重试',
  });
});

test.each([
  { hub: 'online', entries: phases('idle'), agent: 'idle', health: ['ok', '一切正常', ''] },
  { hub: 'offline', entries: phases('blocked'), agent: 'ok', health: ['err', '未连接云端', '书1：需要处理'] },
  { hub: 'connecting', entries: [], agent: 'ok', health: ['err', '正在连接云端…', ''] },
  {
    hub: 'online',
    entries: phases('paused', 'error', 'error'),
    agent: 'ok',
    health: ['err', '需要处理（2）', '书2：目录上报出错'],
  },
  { hub: 'online', entries: phases('paused'), agent: 'ok', health: ['warn', '有提示', '书1：已暂停'] },
  { hub: 'online', entries: phases('paused'), agent: 'err', health: ['err', '需要处理', '云端助手异常'] },
] as const)('$health', ({ hub, entries, agent, health }) => {
  const { tone, summary, reason } = clientHealth(hub, entries, agent);
  expect([tone, summary, reason]).toEqual(health);
});
