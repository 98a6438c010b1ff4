import { expect, test } from 'vitest';
import {
  buildImportItems,
  chapterNumOfFileName,
  defaultPicked,
  type ImportPreview,
  natural,
  numberChapters,
  planImportWrites,
  textFiles,
  titleOfFileName,
} from './import-items';
import { splitManuscript } from './manuscript-split';

const BLANK = '\u3000';

test.each<[line: string, num: number | null, title: string]>([
  ['第一章 出山', 1, '出山'],
  ['第12章：风起', 12, '风起'],
  ['## 第十二回 夜宴', 12, '夜宴'],
  [`${BLANK}${BLANK}第３章——重逢`, 3, '重逢'],
  ['第 二十一 节 · 雨夜', 21, '雨夜'],
  ['第一百零五话', 105, ''],
  ['第一千零十章', 1010, ''],
  ['第两百章 终局', 200, '终局'],
  ['第三百五章', 305, ''],
  ['第〇〇七章 密令', 7, '密令'],
  ['#第一章', 1, ''],
  ['第00000012章', 12, ''],
  ['第五章 他来了，带着剑', 5, '他来了，带着剑'],
  ['第三章，他走了', 3, '，他走了'],
  ['第一章 : - 标题', 1, '- 标题'],
  ['第一章写得很好', 1, '写得很好'],
  ['第1十章 x', null, 'x'],
  ['第百章 百年', 0, '百年'],
])('%s is the heading of a chapter', (line, num, title) => {
  expect(splitManuscript(`\uFEFF${line}\r\n正文`).chapters).toEqual([
    { num, title, volume: '', text: '正文' },
  ]);
});

test.each([
  '#####第一章',
  `${BLANK}#${BLANK}第一章`,
  `第${BLANK}一章`,
  '第十万章',
  '第000000012章',
  '第一次见面',
  '正文 第一章',
  '第一章 他推开门，看见屋里坐着一个人。',
  '第三回合他赢了。',
])('%s is text', (line) => {
  expect(splitManuscript(`第1章\n前文\n${line}\n后文`).chapters).toMatchObject([
    { text: `前文\n${line}\n后文` },
  ]);
});

test('volumes name the chapters that follow, and no sentence of the text is lost to them', () => {
  const text = [
    '第一卷 潜龙在渊',
    '第一章 出山',
    '大军压境。',
    '第二集团军奉命开拔',
    '天亮了。',
    '',
    '## 第二部：风云',
    '第二章 入海',
    '海上无风。',
  ].join('\n');
  expect(splitManuscript(text)).toEqual({
    preface: '',
    chapters: [
      { num: 1, title: '出山', volume: '第一卷 潜龙在渊', text: '大军压境。\n第二集团军奉命开拔\n天亮了。' },
      { num: 2, title: '入海', volume: '第二部：风云', text: '海上无风。' },
    ],
  });
});

test.each<[name: string, num: number | null, title: string]>([
  ['第12章 出山.txt', 12, '出山'],
  ['012-出山.md', 12, '出山'],
  ['出山.txt', null, '出山'],
  ['第一章.txt', 1, ''],
  ['003-人物设定.md', null, '人物设定'],
])('%s names chapter %s', (name, num, title) => {
  expect([chapterNumOfFileName(name), titleOfFileName(name)]).toEqual([num, title]);
});

test('files stand in the order of their numbers', () => {
  const names = ['第十章.txt', '第2章.txt', '第一章.txt', '第12章.txt'];
  expect(names.sort(natural)).toEqual(['第一章.txt', '第2章.txt', '第十章.txt', '第12章.txt']);
});

test.each<[nums: (number | null)[], numbered: number[], warning: string | RegExp | null]>([
  [[1, 2, 3], [1, 2, 3], null],
  [[1, 2, 10], [1, 2, 10], /缺第 3、4、5、6、7、8、9 章（/],
  [[1, 99_999_999], [1, 99_999_999], /缺第 2、3、4、5、6、7、8、9 等 章（/],
  [[5, 6], [5, 6], '原文从第 5 章开始：按原章号导入。'],
  [[1, null], [4, 5], /^有的章标题里没有可识别的章号：已按出现顺序从第 4 章起重新连续编号（共 2 章）。$/],
  [[1, 0], [4, 5], /^有的章标题里没有可识别的章号/],
  [[1, 2, 1, 2], [4, 5, 6, 7], /^章号有重复/],
  [[2, 1], [4, 5], /^章号不是递增的/],
])('chapters %j become %j', (nums, numbered, warning) => {
  const { warnings, ...numbering } = numberChapters(nums, 4);
  expect(numbering.nums).toEqual(numbered);
  expect(warnings).toEqual(warning === null ? [] : [expect.stringMatching(warning)]);
});

const summary = ({ items }: ImportPreview) => items.map(({ ch, title, flags }) => [ch, title, ...flags]);

test('a preview says what would be written and what would not', () => {
  const text = `${'序'.repeat(1234)}\n第一章 甲\n${'字'.repeat(299)}\n第二章 乙\n${'字'.repeat(300)}\n第三章 丙\n\n第四章 丁\n${'字'.repeat(30_001)}`;
  const preview = buildImportItems([{ name: '全本.txt', text }], { existing: new Set([2]) });
  expect(summary(preview)).toEqual([
    [1, '甲', 'short'],
    [2, '乙', 'exists'],
    [3, '丙', 'empty'],
    [4, '丁', 'long'],
  ]);
  expect(preview.warnings).toEqual([
    expect.stringMatching(/^有 1 章的章号在工作区里已经存在/),
    '第一章之前有约 1,234 字（简介 / 序 / 作者的话？）没有归入任何章，不会导入。',
  ]);
  const picked = defaultPicked(preview.items);
  // Whatever is picked, a chapter that the book has is never written.
  for (const { key } of preview.items) picked.add(key);
  const writes = planImportWrites(preview.items, '正文/', picked);
  expect(writes.map(({ path }) => path)).toEqual(['正文/第001章_甲.md', '正文/第004章_丁.md']);
  expect(writes[0]!.text).toBe(`# 第1章 甲\n\n${'字'.repeat(299)}\n`);
});

test('a text that one heading cuts in two says that its beginning stays behind', () => {
  const text = `${'前'.repeat(250)}\n第三回合他赢了\n后半`;
  expect(buildImportItems([{ name: '第九章.txt', text }]).warnings).toEqual([
    '原文从第 3 章开始：按原章号导入。',
    expect.stringContaining('约 250 字'),
  ]);
});

test('one file for each chapter: the names give what the texts do not', () => {
  const files = ['第十章 收.txt', '第二章.txt', '第一章 起.txt'].map((name) => ({
    name,
    text: '\uFEFF正文\r\n',
  }));
  const preview = buildImportItems(files);
  expect(summary(preview)).toEqual([
    [1, '起', 'short'],
    [2, '', 'short'],
    [10, '收', 'short'],
  ]);
  expect(preview.items[0]!.text).toBe('正文');
});

test('the largest texts of a book are offered first', () => {
  const file = (path: string, size: number | null) =>
    ({ id: path, type: 'file', path, name: path.split('/').at(-1)!, size }) as const;
  const folder = { id: 'd', type: 'dir', path: '稿', name: '稿', children: [file('稿/b.TXT', 9)] } as const;
  const tree = [file('a.md', 3), folder, file('c.png', 99), file('空.md', 0), file('无.md', null)];
  expect(textFiles(tree).map(({ path }) => path)).toEqual(['稿/b.TXT', 'a.md']);
});
