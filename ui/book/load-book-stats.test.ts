import { expect, test } from 'vitest';
import { markOutdatedPending, markOutdatedSummary } from '../../common/chapter-review';
import { invalidateBookStats } from './book-stats';
import { loadBookStats } from './load-book-stats';
import { canBackfill, nextActionOf } from './next-action';
import { bookStatsReadFailures } from './stats-failures';
import { bookWith } from './testing';

const chapter = (number: number) => `正文/第00${number}章_夜.md`;
const summary = (number: number) => `章节结算/第00${number}章-摘要.md`;
const pending = (number: number) => `章节结算/第00${number}章-待确认.json`;

const settled = (growth = '') =>
  [
    '## 爽点',
    '- 【打脸·中】当众亮剑',
    '## 本章推进',
    '- 主线：停滞',
    '## 情绪',
    '- 【压·小】雨夜',
    growth,
  ].join('\n');

const LADDER = [
  '- 版本：2',
  '- 锚点版本：1',
  '## 力量体系（P）',
  '- P1 · 炼气 · 能力：御气 · 参照：凡人',
  '- P2 · 筑基 · 门槛：筑基丹',
  '## 角色',
  '- 林舟 · 定位：主角',
  '## 阶段总表',
  '- T1 · 第1-30章 · 力量：P1',
].join('\n');

test('a book on this computer', async () => {
  const files = {
    [chapter(1)]: '字'.repeat(100),
    [chapter(2)]: '字'.repeat(50),
    '正文/第002章_旧稿.md': '字',
    [chapter(3)]: '字',
    [chapter(4)]: '字',
    [chapter(5)]: '字',
    // Made, and not begun.
    [chapter(6)]: '',
    [summary(1)]: settled(),
    [summary(2)]: settled('## 成长\n- 位置：P1 炼气'),
    // Its text has changed since, and so has that of chapter 4.
    [summary(3)]: markOutdatedSummary(settled()),
    [summary(4)]: settled(),
    '章节结算/第004章-结算待复核.md': '',
    [summary(9)]: settled(),
    [pending(1)]: '{}',
    [pending(3)]: markOutdatedPending('{}'),
    [pending(5)]: '{}',
    '立项规划/锚点卡.md':
      '- 版本：3\n## 一句话简介\n少年入宗\n## 主线节点\n- [x] N1 · 待定 · 入宗\n- [ ] N2 · 待定 · 夺丹',
    '立项规划/成长阶梯.md': LADDER,
    '立项规划/爽点计划.md': '- 第1章｜打脸·中｜亮剑',
    '立项规划/分段规划/第001-030章.md': '- 锚点版本：2\n- 第1章：入宗',
  };
  const deps = bookWith(files, {
    'hooks:list': { items: [{ id: 'h', title: '残卷', status: 'planted', dueChapter: 2, notes: '长' }] },
    'knowledge:bases': {
      items: [
        { id: 'other', kind: 'canon', workspaceId: 'X', entryCount: 9 },
        { id: 'own', kind: 'canon', workspaceId: 'W1', entryCount: 4 },
      ],
    },
    'knowledge:plan-list': {
      items: [
        { title: '残卷', step: 4, total: 9 },
        { title: '旧', step: 9, total: 9 },
      ],
    },
  });
  const stats = await loadBookStats('W1', {}, deps);
  expect(stats).toMatchObject({
    workspaceId: 'W1',
    chapters: 6,
    currentChapter: 5,
    words: 154,
    unsettled: [3, 4, 5],
    pendingSettle: [{ chapter: 5, path: chapter(5) }],
    settledCount: 2,
    canonCount: 4,
    planTitle: '残卷',
    planStep: 4,
    hooks: { attention: [{ reason: 'overdue', chapters: 3 }] },
    thrills: { total: 2, chaptersCounted: 2 },
    thrillsKnown: true,
    thrillPlan: { planned: 1 },
    progress: { stalledStreak: 2 },
    mood: { streakTone: '压', streak: 2 },
    anchor: { known: true, has: true, version: 3, currentNode: { id: 'N2' } },
    horizon: { known: true, planned: 30, stale: ['第001-030章.md'] },
    growth: {
      has: true,
      file: true,
      stale: true,
      stage: { id: 'P1', name: '炼气', endsAt: 30 },
      positions: [{ label: '力量', id: 'P1', name: '炼气' }],
      basis: { kind: 'settle', chapter: 2 },
      timeline: { id: 'T1' },
      next: { id: 'P2', name: '筑基', gate: '筑基丹', cost: '未写明' },
      ladderVersion: 2,
      ladderAnchorVersion: 1,
      upgradeStreak: 0,
    },
    loadedAt: 1000,
  });
  expect(bookStatsReadFailures(stats)).toEqual([]);
});

test('a ladder without a protagonist places no one', async () => {
  const deps = bookWith({ '立项规划/成长阶梯.md': LADDER.replace('主角', '反派') });
  const { growth } = await loadBookStats('W2', {}, deps);
  expect(growth).toMatchObject({ has: false, file: true, stage: null, positions: [] });
  expect(growth.basis).toEqual({ kind: 'timeline' });
});

test('files on another computer are not read, and what they would say counts as unknown', async () => {
  const deps = {
    ...bookWith({ [chapter(1)]: '字', [pending(1)]: '{}', '立项规划/锚点卡.md': '' }),
    filesLocal: false,
  };
  const stats = await loadBookStats('W3', {}, deps);
  expect(deps.reads).toEqual([]);
  expect(stats).toMatchObject({
    pendingSettle: [{ chapter: 1 }],
    thrillsKnown: false,
    anchor: { known: false, has: false },
    horizon: { known: false },
    growth: { known: false, has: false },
  });
  expect(stats.growth).not.toHaveProperty('file');
});

test('plans that are there and cannot be read are unknown: nobody is asked to write them anew', async () => {
  const unread = { '立项规划/锚点卡.md': null, '立项规划/成长阶梯.md': null };
  const stats = await loadBookStats(
    'W7',
    {},
    bookWith({ [chapter(1)]: '字', [summary(1)]: settled(), ...unread }),
  );
  expect(nextActionOf(stats).key).toBe('write');
  expect(canBackfill(stats)).toEqual({ ok: false, reason: '这本书已经有成长阶梯' });
  expect(stats.growth.known).toBe(false);
});

test('a request that failed is named: its figures are missing, not zero', async () => {
  const deps = bookWith({ [chapter(1)]: '字' }, { 'hooks:list': new Error('offline') });
  const stats = await loadBookStats('W4', {}, deps);
  expect(stats).toMatchObject({ chapters: 1, hooks: { total: 0 } });
  expect(bookStatsReadFailures(stats)).toEqual(['hooks:list']);
});

test('a summary is read anew when its size or its chapter changed, also while it is being read', async () => {
  const files = { [chapter(1)]: '字', [summary(1)]: settled() };
  const deps = bookWith(files);
  const load = () => loadBookStats('W5', {}, deps);
  await load();
  await load();
  expect(deps.reads).toEqual([summary(1)]);

  const readFile = async (id: string, path: string) => {
    const text = await deps.readFile(id, path);
    invalidateBookStats(id, 1);
    return text;
  };
  invalidateBookStats('W5', 1);
  await loadBookStats('W5', {}, { ...deps, readFile });
  await load();
  expect(deps.reads).toHaveLength(3);
  files[summary(1)] += '\n';
  await load();
  expect(deps.reads).toHaveLength(4);
});

test('of a long book the newest summaries are read; the others still count as settled', async () => {
  const numbers = Array.from({ length: 301 }, (_, at) => String(at + 1).padStart(3, '0'));
  const files = Object.fromEntries(
    numbers.flatMap((number) => [
      [`正文/第${number}章.md`, '字'],
      [`章节结算/第${number}章-摘要.md`, settled()],
    ]),
  );
  const deps = bookWith(files);
  expect(await loadBookStats('W6', {}, deps)).toMatchObject({
    settledCount: 301,
    unsettled: [],
    thrills: { chaptersCounted: 300 },
  });
  expect(deps.reads).not.toContain('章节结算/第001章-摘要.md');
});
