import { expect, test } from 'vitest';
import { scanChapterCands } from './chapters';
import { ownCopyPath } from './own-copy';
import { nameOf } from './paths';

const chaptersIn = (...paths: string[]) =>
  scanChapterCands(paths.map((path) => ({ id: path, path, name: nameOf(path), type: 'file' }))).map(
    ({ path }) => path,
  );

test.each([
  ['正文/第002章_云端.md', '正文/第002章_云端（我的修改 0305-090703）.md'],
  ['正文/第1.5章 渡口.txt', '正文/第1.5章 渡口（我的修改 0305-090703）.txt'],
  ['第二章', '第二章（我的修改 0305-090703）'],
])("the copy of an author's text lies beside %s", (path, copy) => {
  expect(ownCopyPath(path, new Date(2026, 2, 5, 9, 7, 3).getTime())).toBe(copy);
});

test('such a copy is no second chapter, but the chapter itself where that is gone', () => {
  const chapter = '正文/第002章_云端.md';
  const copy = ownCopyPath(chapter, 0);
  expect(chaptersIn(chapter, copy)).toEqual([chapter]);
  expect(chaptersIn(copy)).toEqual([copy]);
});
