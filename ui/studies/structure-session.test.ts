import { afterEach, expect, test, vi } from 'vitest';
import { createStructureSession } from './structure-session';
import { createDesk, LOCAL_BOOK, WS } from './testing';

afterEach(() => vi.unstubAllGlobals());

test('a prompt goes with the range that it was made for, not with a look at its fields', async () => {
  const { invoke } = createDesk('第1章\n雨。\n第2章\n门。\n第3章\n船。\n');
  const storage = { getItem: () => null, setItem: () => {}, removeItem: () => {} };
  const session = createStructureSession({
    invoke,
    workspaceId: WS,
    app: () => ({}) as never,
    storage,
    now: () => 0,
    ask: async () => true,
  });
  await session.chooseBook(LOCAL_BOOK);
  session.build();
  const prompt = () => session.study.store.getState().prompt;
  session.setFrom(1);
  session.setTo(3);
  expect(prompt()).toContain('来源编号 3');
  session.setTo(2);
  expect(prompt()).toBe('');
});
