import { expect, test } from 'vitest';
import type { Invoke } from '../state/request';
import { freeShortFolder, shortFolder, shortPaths } from './folder';

test.each([
  ['夜 雨', '短篇/夜 雨'],
  ['a/b:c*d', '短篇/a_b_c_d'],
  ['雨\n夜', '短篇/雨_夜'],
  ['长'.repeat(50), `短篇/${'长'.repeat(40)}`],
  ['  ', '短篇/未命名短篇'],
  ['..', '短篇/未命名短篇'],
  ['未完待续...', '短篇/未完待续'],
])('the title %j names a folder inside the workspace', (title, folder) => {
  expect(shortFolder(title)).toBe(folder);
});

test('stories that are begun at the same time in one folder do not share their files', async () => {
  const made = new Set<string>();
  const invoke = (async (channel: string, { path }: { path: string }) =>
    channel === 'node:mkdir' ? made.add(path) : { bound: true, exists: made.has(path) }) as unknown as Invoke;
  expect([await freeShortFolder(invoke, 'a', ''), await freeShortFolder(invoke, 'b', '')]).toEqual([
    '短篇/未命名短篇',
    '短篇/未命名短篇-2',
  ]);
});

test('section files are numbered in two digits', () => {
  expect(shortPaths('短篇/夜雨//').section(7)).toBe('短篇/夜雨/节/07.md');
});
