import { afterEach, expect, test, vi } from 'vitest';
import { invoke } from '../state/request';
import { readRecords } from './book-records';

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('records are asked for once, until this window changes some or a minute has passed', async () => {
  vi.useFakeTimers({ now: 0 });
  const asked: string[] = [];
  const answer = async (channel: string) => {
    asked.push(channel);
    if (channel === 'hooks:resolve') throw { code: 'TIMEOUT', message: '没有回答' };
    return { items: [] };
  };
  vi.stubGlobal('nimbra', { invoke: answer });
  const hooks = () => readRecords(invoke, 'hooks:list', 'A');
  await Promise.all([hooks(), hooks()]);
  await invoke('knowledge:entries', { baseId: 'b' });
  await hooks();
  expect(asked).toEqual(['hooks:list', 'knowledge:entries']);

  await invoke('hooks:resolve', { id: 'h', chapter: 3 } as never).catch(() => {});
  await hooks();
  await invoke('knowledge:entry-create', { baseId: 'b' } as never);
  await hooks();
  vi.advanceTimersByTime(60_000);
  await hooks();
  expect(asked.filter((channel) => channel === 'hooks:list')).toHaveLength(4);
});
