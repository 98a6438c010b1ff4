import { expect, test } from 'vitest';
import { type ConfirmRequest, confirmHolder } from './confirm';

function holder() {
  const shown: (ConfirmRequest | null)[] = [];
  return { shown, ...confirmHolder((req) => shown.push(req)) };
}

test('a newer question ends the older one with "no" and is answered by itself', async () => {
  const { ask, answer, shown } = holder();
  const first = ask({ message: '删除第一章？' });
  const second = ask({ message: '删除第二章？' });
  expect(await first).toBe(false);
  expect(shown.at(-1)?.message).toBe('删除第二章？');
  answer(true);
  answer(false);
  expect(await second).toBe(true);
  expect(shown.at(-1)).toBeNull();
});

test('an asker that asks again from its answer opens a fresh question', async () => {
  const { ask, answer, shown } = holder();
  const chain = ask({ message: '一' }).then(() => ask({ message: '二' }));
  answer(true);
  await expect.poll(() => shown.at(-1)?.message).toBe('二');
  answer(true);
  expect(await chain).toBe(true);
});
