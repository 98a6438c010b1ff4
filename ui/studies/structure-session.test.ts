import { afterEach, expect, test, vi } from 'vitest';
import { createStructureSession } from './structure-session';
import { createDesk, LOCAL_BOOK, WS } from './testing';

afterEach(() => vi.unstubAllGlobals());

test('a prompt goes with the range that it was made for, not with a look at its fields', async () => {
  const { invoke } = createDesk('第1章\n雨。\n第2章\n门。\n第3章\n船。\n');
  const stored = new Map<string, string>();
  const storage = {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => void stored.set(key, value),
    removeItem: (key: string) => void stored.delete(key),
  };
  const deps = {
    invoke,
    workspaceId: WS,
    app: () => ({}) as never,
    storage,
    now: () => 0,
    ask: async () => true,
  };
  const session = createStructureSession(deps);
  await session.chooseBook(LOCAL_BOOK);
  session.build();
  const prompt = () => session.study.store.getState().prompt;
  session.setFrom(1);
  session.setTo(3);
  expect(prompt()).toContain('来源编号 3');
  session.setTo(2);
  expect(prompt()).toBe('');

  // A result that comes after a restart is read with the range that was asked about.
  session.setFrom(2);
  session.build();
  const next = createStructureSession(deps);
  await next.chooseBook(LOCAL_BOOK);
  expect(next.store.getState()).toMatchObject({ from: 2, to: 2 });
  next.setFrom(3);
  expect(next.store.getState()).toMatchObject({ from: 3, to: 3 });
});
