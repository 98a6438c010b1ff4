import { expect, it } from 'vitest';
import { agentLiveSnapshot, endLive, LIVE_BUFFERS, recordLive, startLive } from './live-buffers';

it('keeps the live records of the latest twelve tasks', () => {
  for (let task = 1; task <= 12; task++) startLive(`t${task}`, 'ws', task);
  recordLive('t1', 'moved', { type: 'text', delta: '好' }, '正在生成回复…', 99);
  const seen = agentLiveSnapshot('t1');
  expect(seen).toMatchObject({ workspaceId: 'moved', text: '好', startedAt: 1, progress: '正在生成回复…' });

  endLive('t1', true);
  endLive('unknown', true);
  expect(seen).toMatchObject({ done: false });
  expect(agentLiveSnapshot('t1')).toMatchObject({ done: true, ok: true });

  recordLive('t13', 'ws', { type: 'session', sessionId: 's' });
  expect(agentLiveSnapshot('t1')).toBeNull();
  expect([...LIVE_BUFFERS.keys()]).toEqual(Array.from({ length: 12 }, (_, at) => `t${at + 2}`));
  startLive('t2', 'ws', 100);
  expect(agentLiveSnapshot('t2')).toMatchObject({ text: '', startedAt: 100 });
});
