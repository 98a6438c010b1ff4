import { expect, test } from 'vitest';
import { shortFolder, shortPaths } from './folder';

test.each([
  [shortFolder('夜 雨'), '短篇/夜 雨'],
  [shortFolder('..'), '短篇/未命名短篇'],
  [shortPaths('短篇/夜雨//').section(7), '短篇/夜雨/节/07.md'],
])('%s', (path, expected) => {
  expect(path).toBe(expected);
});
