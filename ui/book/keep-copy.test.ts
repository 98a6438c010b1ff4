import { expect, test } from 'vitest';
import type { Invoke } from '../state/request';
import { replaceKept } from './keep-copy';

test('a text that somebody has gone over outlives everything that takes its place', async () => {
  const folder = new Map([['完稿/渡船.txt', '改过的稿']]);
  const invoke = (async (channel: string, { path, text }: { path: string; text: string }) => {
    if (channel === 'file:write') return folder.set(path, text);
    if (!folder.has(path)) throw Object.assign(new Error(), { code: 'NOT_FOUND' });
    return { text: folder.get(path) };
  }) as unknown as Invoke;
  const at = new Date(2026, 0, 2, 3, 4, 5);
  for (const text of ['新稿', '新稿', '更新的稿']) await replaceKept(invoke, 'w', '完稿/渡船.txt', text, at);
  expect([...folder]).toEqual([
    ['完稿/渡船.txt', '更新的稿'],
    ['完稿/渡船-上一版.txt', '新稿'],
    ['完稿/渡船-上一版-20260102-030405.txt', '改过的稿'],
  ]);
});
