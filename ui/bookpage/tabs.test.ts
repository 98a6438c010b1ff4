/** The rules behind the tabs, against a book that is loaded as the application loads it. */

import { beforeAll, expect, test } from 'vitest';
import { DIGEST } from '../book/digest-cards';
import { readStatsOf } from '../book/known-stats';
import { loadBookResources } from '../book/load-resources';
import type { BookResources } from '../book/resources';
import { bookWith } from '../book/testing';
import { bookNotices } from './book-notices';
import { listChapters } from './chapter-list';
import { whyNotAdd } from './character-texts';
import { nearOutlines, positionOf } from './near-chapters';
import { overviewTiles } from './overview-tiles';
import { shownText } from './passages';
import { range } from './tab-context';
import { worldEntries } from './world-entries';

const FILES = {
  '正文/第001章_渡口.md': '字',
  '正文/第002章.md': '字',
  '正文/第003章.md': '字',
  '章节结算/第001章-摘要.md': '## 摘要\n上船\n## 人物状态\n- 林舟｜位置：渡口',
  '章节结算/第003章-待确认.json': '{}',
  '立项规划/锚点卡.md':
    '## 主线节点\n- [x] N1 · 第1-2章 · 上船\n- [ ] N2 · 第3-6章 · 查票\n- [ ] N3 · 待定 · 回潮',
};

let res: BookResources;
beforeAll(async () => {
  res = await loadBookResources('W', {}, bookWith(FILES));
});

const cardOf = (tab: string, from = res) => DIGEST.find((card) => card.tab === tab)!.cardOf(from);

test('the digest withholds counts that may be too low', () => {
  expect(cardOf('places')).toMatchObject({ count: 1, rows: ['渡口 · 第 1–1 章 · 1 人到过'] });
  expect(cardOf('storyline').rows).toEqual(['当前：N2 · 查票', '下一个：N3']);
  const limited = { ...res, canonLimited: { limit: 80, omitted: 3, categories: ['glossary'] } };
  expect(cardOf('world', limited)).toMatchObject({
    count: null,
    empty: '世界观设定未全部载入，请在知识库查看',
  });
  expect(cardOf('characters', limited)).toMatchObject({ count: 0, hint: '' });
  const elsewhere = { ...res, filesKnown: false, mainLine: null, places: [] };
  expect([cardOf('places', elsewhere), cardOf('storyline', elsewhere)]).toMatchObject([
    { count: null, empty: '文件在另一台电脑上' },
    { count: null, empty: '文件在另一台电脑上' },
  ]);
  const nodes = res.mainLine!.nodes.map((node) => ({ ...node, state: 'done' as const }));
  expect(cardOf('storyline', { ...res, mainLine: { ...res.mainLine!, nodes } }).rows).toEqual([
    '当前：已完成 · ',
    '下一个：—',
  ]);
});

test('a figure without its source is no zero', () => {
  const tiles = (ctx: Parameters<typeof overviewTiles>[0]) =>
    overviewTiles(ctx).map(({ value, note }) => `${value}｜${note}`);
  const known = readStatsOf(null);
  expect(new Set(tiles({ known, res: null, loading: false }))).toEqual(new Set(['—｜暂时读不到']));
  expect(tiles({ known, res, loading: true })[3]).toBe('N2 · 1/3｜来自锚点卡');
  const unread = { ...res, canonReadFailed: true };
  expect(tiles({ known, res: unread, loading: false })[2]).toBe('—｜暂时读不到');
});

test('the notices name what could not be read', () => {
  const broken = {
    ...res,
    planningReadFailed: true,
    fileReadFailed: { ladder: true, summaries: [2], thrills: true, planning: ['世界观'] } as const,
    summaryWindow: { limit: 300, fromChapter: 12 },
  };
  expect(bookNotices({ res: broken, readFailed: true }, true)).toEqual([
    '刷新失败，当前显示上次读到的作品资源；请点页头刷新重试。',
    '部分作品统计暂时读不到，请点页头刷新；已读到的章节和设定仍可查看。',
    '部分本机文件暂时读不到或无法解析：成长阶梯、章节摘要。已显示能读取的内容；请点页头刷新。',
    '规划文件暂时读不到：世界观。请点页头刷新。',
    '规划记录暂时读不到，已显示能读取的规划文件；请点页头刷新。',
    '人物出场、关系、地点、推进记录和张力只统计最近 300 个已结算章的摘要（从第 12 章起）。',
  ]);
  expect(bookNotices({ res, readFailed: false }, false)).toEqual([]);
  expect(bookNotices({ res: null, readFailed: true }, true)).toEqual([
    '部分作品统计暂时读不到，请点页头刷新。',
  ]);
});

test('a character is added only where a namesake would be found', () => {
  const limited = { ...res, canonLimited: { limit: 80, omitted: 1, categories: ['character'] } };
  expect(whyNotAdd(limited, true, null)).toBe('人物设定超过读取上限，请在知识库中检查并添加');
  expect(whyNotAdd(res, true, {})).toBe('人物数据读取不完整，刷新后才能检查是否重名');
  expect(whyNotAdd(res, false, null)).toContain('还没有设定集');
  expect(whyNotAdd(res, false, undefined)).toContain('暂时读不到');
  expect(whyNotAdd(res, false, {})).toBe('');
});

test('chapters are filtered and ordered', () => {
  const chapters = (...args: ['all' | 'open' | 'pending' | 'settled', 'newest' | 'oldest']) =>
    listChapters(res.rows, ...args).map(({ ch }) => ch);
  expect(chapters('all', 'newest')).toEqual([3, 2, 1]);
  expect(chapters('open', 'oldest')).toEqual([2, 3]);
  expect(chapters('pending', 'newest')).toEqual([3]);
  expect(chapters('settled', 'newest')).toEqual([1]);
});

test.each([
  [1, 10, 5, '正在写'],
  [1, 10, 11, '已经写过'],
  [6, null, 6, '正在写'],
  [null, 4, 5, '已经写过'],
  [null, null, 5, '还没到'],
  [1, 10, 0, '还没到'],
  [1, 10, undefined, '暂时无法判断'],
])('chapters %s to %s, seen from chapter %s', (from, to, current, position) => {
  expect(positionOf({ from, to }, current)).toBe(position);
});

test('the outline shows what is near the chapter that is being written', () => {
  const outlines = Array.from({ length: 90 }, (_, index) => ({
    ch: index + 1,
    title: '',
    text: '',
    source: 'step7' as const,
  }));
  const span = (current?: number) => {
    const near = nearOutlines(outlines, current);
    return [near[0]!.ch, near.at(-1)!.ch];
  };
  expect([span(3), span(40), span()]).toEqual([
    [1, 33],
    [35, 70],
    [1, 90],
  ]);
});

test('of a plan only the passages on a subject are shown', () => {
  const plan =
    '# 世界\n## 规矩\n无\n### 版图\n江\n#### 支流\n溪\n### 人\n众\n## 地点\n渡口\n### 地图\n纸\n## 尾';
  expect(shownText(plan, 'places')).toBe('### 版图\n江\n#### 支流\n溪\n\n## 地点\n渡口\n### 地图\n纸');
  expect(shownText('## 规矩\n无', 'places')).toBe('## 规矩\n无');
  expect(shownText('## 规矩\n无', 'hooks')).toBe('');
});

test('an entry shows its sections and what chapters added, the latest first', () => {
  const of = (entryId: string) => ({ entryId, entryTitle: entryId });
  const section = (entryId: string, title: string) =>
    ({ ...of(entryId), key: title, category: 'world', title, text: title }) as const;
  const entries = worldEntries({
    world: [section('a', '一'), section('b', '二'), section('a', '三')],
    updates: [
      { ...of('a'), chapter: 3, text: '旧' },
      { ...of('gone'), chapter: 4, text: '无' },
      { ...of('a'), chapter: 9, text: '新' },
    ],
  });
  expect(entries.map(({ sections, updates }) => [sections.length, updates.map(({ text }) => text)])).toEqual([
    [2, ['新', '旧']],
    [1, []],
  ]);
});

test.each([
  [3, 3, '第 3 章'],
  [3, 9, '第 3–9 章'],
  [3, null, '章节范围未写'],
])('the range from %s to %s', (first, last, text) => {
  expect(range(first, last)).toBe(text);
});
