import { afterEach, expect, test, vi } from 'vitest';
import type { ShelfEntry } from '../../common/records/shelf';
import { sectionsOf } from './book-sections';
import { loadShelfBook } from './shelf-book';

const titles = (text: string) => sectionsOf(text).map(({ title }) => title);
const lines = (...all: string[]) => all.join('\n');

test.each([
  [
    'a heading in the first line',
    '第一章 出山\n甲\n第二章 遇雨\n乙\n第三章  下山\n丙',
    ['第一章 出山', '第二章 遇雨', '第三章 下山'],
  ],
  ['a preface is no chapter', '序\n第1章 a\n第2回 b\n第3节 c', ['第1章 a', '第2回 b', '第3节 c']],
  [
    'headings of Markdown',
    '# 书\n\n## 第1章 a\n\n## 第2章 b\n\n# 第3章 c',
    ['第1章 a', '第2章 b', '第3章 c'],
  ],
  [
    'volumes name their chapters',
    '第一卷 少年\n第一章 出山\n第二章 遇雨\n第二卷 青年时代在江湖上的故事\n第三章 下山',
    ['第一卷 少年 / 第一章 出山', '第一卷 少年 / 第二章 遇雨', '第二卷 青年时代在江湖上 / 第三章 下山'],
  ],
  ['volumes without chapters', '第一卷 a\n第二部 b\n第三卷 c', ['第一卷 a', '第二部 b', '第三卷 c']],
  [
    'numerals of another kind, and too many of them',
    '第１章\n第一万章\n第一二三四五六七八章\n第一百二十三章 x',
    ['第 1 段（约 0k 字处）'],
  ],
  [
    'two headings are no book',
    `第一章\n${'字'.repeat(25_000)}\n第二章`,
    ['第 1 段（约 0k 字处）', '第 2 段（约 20k 字处）'],
  ],
  ['nothing', '', []],
])('sections of a text: %s', (_, text, expected) => {
  expect(titles(text)).toEqual(expected);
});

test('no character of a chapter is lost between its heading and the next one', () => {
  const text = lines('序', '第一章 a', '甲', '', '第二卷 b', '第二章 c', '乙', '第三章 d', '丙', '');
  expect(
    sectionsOf(text)
      .map((section) => section.text)
      .join(''),
  ).toBe(`\n${text}`);
});

afterEach(() => vi.unstubAllGlobals());

/** Folders list names, files hold lines; a file that is null cannot be read. */
function workspace(nodes: Record<string, string[] | string | null>) {
  const asked: string[] = [];
  const invoke = async (channel: string, arg: { path: string; nodeId: string; fromLine: number }) => {
    asked.push(channel);
    if (channel === 'node:children') {
      return (nodes[arg.path] as string[]).map((name) => {
        const path = `${arg.path}/${name}`;
        return { id: path, path, name, type: Array.isArray(nodes[path]) ? 'dir' : 'file' };
      });
    }
    const text = nodes[arg.nodeId];
    if (typeof text !== 'string') throw { code: 'HOST_OFFLINE', message: '托管电脑不在线' };
    // Two lines to a page.
    const all = text.split('\n');
    const page = all.slice(arg.fromLine - 1, arg.fromLine + 1);
    const toLine = arg.fromLine + page.length - 1;
    return { lines: page.map((line) => ({ text: line })), toLine, truncated: toLine < all.length };
  };
  vi.stubGlobal('nimbra', { invoke });
  return asked;
}

const folder: ShelfEntry = {
  id: 's',
  kind: 'workspace-dir',
  title: '江湖',
  addedAt: 0,
  workspaceId: 'w',
  path: '书',
};

test('a folder is read in the order of its chapters, whatever the order of its listing', async () => {
  workspace({
    书: ['第10章.txt', '卷二', '序.md', '第1章.md', '空.md', '封面.pdf'],
    '书/卷二': ['第2章.txt'],
    '书/第10章.txt': '十',
    '书/卷二/第2章.txt': '二',
    '书/序.md': '序',
    '书/第1章.md': '一\n\n三\n四\n五',
    '书/空.md': ' \n',
    '书/封面.pdf': 'x',
  });
  const progress = vi.fn();
  expect(await loadShelfBook(folder, [], progress)).toEqual({
    singleFile: false,
    totalChars: 11,
    sections: [
      { idx: 1, title: '第1章', text: '一\n\n三\n四\n五' },
      { idx: 2, title: '第2章', text: '二' },
      { idx: 3, title: '第10章', text: '十' },
      { idx: 4, title: '序', text: '序' },
    ],
  });
  expect(progress.mock.calls).toEqual([[5, 5]]);
});

test('a chapter that cannot be read leaves a gap; a book that cannot be read at all fails', async () => {
  workspace({ 书: ['1.md', '2.md'], '书/1.md': null, '书/2.md': '二' });
  expect((await loadShelfBook(folder, [])).sections).toEqual([{ idx: 1, title: '2', text: '二' }]);
  workspace({ 书: ['1.md', '2.md'], '书/1.md': null, '书/2.md': null });
  await expect(loadShelfBook(folder, [])).rejects.toMatchObject({ code: 'HOST_OFFLINE' });
  workspace({ 书: ['封面.pdf'] });
  await expect(loadShelfBook(folder, [])).rejects.toThrow('这个目录里没有 txt / md 文件');
});

test('a file is found where it lies now, else by the id that it had', async () => {
  workspace({ new: '新', old: '旧' });
  const file = { ...folder, kind: 'workspace-file', path: '书/a.md', nodeId: 'old' } as const;
  const tree = [
    {
      id: 'd',
      type: 'dir',
      path: '书',
      name: '书',
      children: [{ id: 'new', type: 'file', path: '书/a.md', name: 'a.md' }],
    },
  ] as const;
  expect((await loadShelfBook(file, tree)).sections[0]?.text).toBe('新');
  expect((await loadShelfBook(file, [])).sections[0]?.text).toBe('旧');
  const { nodeId: _, ...lost } = file;
  await expect(loadShelfBook(lost, [])).rejects.toThrow('空间里找不到「江湖」（书/a.md）');
});
