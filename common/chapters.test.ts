import { expect, it } from 'vitest';
import { type ChapterCand, chapterOfPath, pickManuscriptDir, scanChapterCands } from './chapters';
import type { TreeNode } from './records/node';

const file = (path: string, id = path): TreeNode => ({
  id,
  path,
  name: path.slice(path.lastIndexOf('/') + 1),
  type: 'file',
});
const chapterIn = (path: string) => scanChapterCands([file(path)])[0]?.ch ?? null;

it.each([
  ['正文/第12章 风起.md', 12],
  ['正文/012-风起.txt', 12],
  ['正文/12 风起.markdown', 12],
  ['001.MD', 1],
  ['第 1234 章.md', 1234],
  ['03-第一卷.md', 3],
  ['12章.md', null],
  ['12 人物小传.md', null],
  ['3_世界观v2.md', null],
  ['3_人物志.md', 3],
  ['4-从配角切入点（二稿）.md', null],
  ['第0章.md', null],
  ['第3章.docx', null],
  ['设定/第3章.md', null],
  ['立项规划/第3章.md', null],
  ['正文/Readme.md', null],
  ['1.大纲.md', null],
  ['第3章 大纲.md', null],
  // A title that the application wrote into a name may hold any word; the folders above it may not.
  ['正文/第003章_一份报告.md', 3],
  ['正文/第003章_素材.md', 3],
  ['素材/第003章_风起.md', null],
  ['写作任务/第003章_风起.md', null],
])('takes %s for chapter %s', (path, chapter) => {
  expect(chapterIn(path)).toBe(chapter);
});

it('reads a number wherever a name has one', () => {
  expect(['第0章.md', '设定/第3章.md', '', null].map(chapterOfPath)).toEqual([0, 3, null, null]);
});

it('lists the chapters of a tree by number, and equal numbers in the order of the tree', () => {
  const volume: TreeNode = {
    ...file('卷一'),
    type: 'dir',
    children: [file('卷一/2 a.md'), file('卷一/1 b.md'), file('卷一/2 c.md')],
  };
  const cands = scanChapterCands([volume, { ...file('空'), type: 'dir' }, { ...file('1 d.md'), size: 7 }]);
  expect(cands.map(({ path, dir, size }) => [path, dir, size])).toEqual([
    ['卷一/1 b.md', '卷一', null],
    ['1 d.md', '', 7],
    ['卷一/2 a.md', '卷一', null],
    ['卷一/2 c.md', '卷一', null],
  ]);
  expect(scanChapterCands({ error: true } as unknown as TreeNode[])).toEqual([]);
});

it.each([
  ['', {}],
  ['正文', { 正文: 10, '': 2 }],
  ['', { 正文: 10, '': 3 }],
  ['正文/第一卷', { '正文/第一卷': 10, '正文/第二卷': 2 }],
  ['正文', { '正文/第一卷': 9, '正文/第二卷': 3 }],
])('finds the manuscript in "%s"', (expected, folders) => {
  const cands = Object.entries(folders).flatMap(([dir, count]) =>
    Array<ChapterCand>(count).fill({ dir } as ChapterCand),
  );
  expect(pickManuscriptDir(cands)).toBe(expected);
});
