import { beforeEach, expect, test } from 'vitest';
import { markOutdatedSummary } from '../../common/chapter-review';
import { forgetRecords } from './book-records';
import { loadBookResources } from './load-resources';
import { bookWith } from './testing';

const BASES = { items: [{ id: 'base', kind: 'canon', workspaceId: 'W' }] };

const entry = (id: string, fields: object = {}) => ({
  id,
  title: id,
  category: 'world',
  content: `关于${id}`,
  tags: [],
  aliases: [],
  updatedAt: '1',
  enabled: true,
  sourceKind: 'wizard',
  ...fields,
});

/** The setting collection with these entries. */
const canonOf = (entries: readonly ReturnType<typeof entry>[]) => ({
  'knowledge:bases': BASES,
  'knowledge:entries': { items: entries.map(({ content: _, ...row }) => row) },
  'knowledge:entry-get': ({ id }: { id: string }) => entries.find((each) => each.id === id),
});

const planOf = (products: Record<string, string>) => ({
  'knowledge:plan-list': { items: [{ id: 'plan' }] },
  'knowledge:plan-get': { steps: [{ key: 'outline', completed: true }], products },
});

const summary = (relation: string) =>
  `## 摘要\n林舟入宗\n## 情绪\n- 【紧·小】夜\n## 人物状态\n- 林舟｜位置：后山｜关系：${relation}`;

beforeEach(() => forgetRecords('W'));

test('a book on this computer', async () => {
  const deps = bookWith(
    {
      '正文/第001章_入宗.md': '字字',
      '正文/第002章.md': '字',
      '正文/第003章.md': '字',
      '章节结算/第001章-摘要.md': summary('与苏瑶结盟'),
      '章节结算/第002章-摘要.md': markOutdatedSummary(summary('')),
      '章节结算/第002章-待确认.json': '{}',
      '章节结算/第003章-摘要.md': null,
      '写作任务/第002章-审稿.json': '{}',
      '立项规划/第4步-人物.md': '人物规划',
      '立项规划/第6步-主线大纲.md': '## 第一幕\n入宗\n',
      '立项规划/锚点卡.md': '## 主线节点\n- [ ] N1 · 第1-6章 · 入宗',
      '立项规划/成长阶梯.md': '## 角色\n- 林舟 · 定位：主角\n## 人际关系\n- 林舟↔苏瑶 · 走向：同门\n- 林舟',
      '立项规划/爽点计划.md': '- 第1章｜打脸·中｜亮剑',
      '立项规划/分段规划/第001-030章.md': '- 第1章：入宗',
      '立项规划/分段规划/第031-060章.md': '还没有写',
    },
    {
      ...canonOf([entry('苏瑶', { category: 'character' }), entry('人物', { category: 'character' })]),
      ...planOf({ character: '人物规划\n', outline: '## 第二幕\n下山', world: '  ' }),
    },
  );
  const resources = await loadBookResources('W', {}, deps);
  expect(resources).toMatchObject({
    canonReadFailed: false,
    planningReadFailed: false,
    planning: [
      { key: 'character', source: 'file', canReview: false, canonDifferent: true },
      { key: 'outline', source: 'file', canReview: true, nodeId: '立项规划/第6步-主线大纲.md' },
      { key: 'outline', source: 'record', text: '## 第二幕\n下山' },
    ],
    outlineSources: { outline: 'file' },
    thrillPlan: [{ chapter: 1, kind: '打脸' }],
    fileReadFailed: { segments: true, summaries: [3] },
    filesKnown: true,
    mainLine: { total: 1, nodes: [{ state: 'current', pct: 50 }] },
    ladder: { roles: 1, relationLinks: 2 },
    relations: [{ a: '林舟', b: '苏瑶', label: '结盟', source: 'both', plan: '同门' }],
    relationSkipped: 1,
    loadedAt: 1000,
  });
  expect(resources.canon).toMatchObject({
    characters: [{ name: '林舟' }, { name: '苏瑶' }],
    unparsed: [{ entryId: '人物' }],
    acts: [{ title: '第一幕' }],
    chapterOutlines: [{ ch: 1, text: '入宗', source: 'segment' }],
  });
  expect(resources.rows.map(({ state, pending, summary }) => [state, pending, summary])).toEqual([
    ['settled', false, '林舟入宗'],
    ['audited', true, ''],
    ['settled', false, ''],
  ]);
  expect(resources.tension.map(({ ch, score }) => [ch, score])).toEqual([
    [1, 6],
    [3, null],
  ]);
});

test('files on another computer are not read', async () => {
  const files = {
    '正文/第001章.md': '字',
    '章节结算/第001章-摘要.md': summary(''),
    '立项规划/成长阶梯.md': '',
  };
  const deps = { ...bookWith(files, planOf({ world: '世界' })), filesLocal: false };
  const resources = await loadBookResources('W', {}, deps);
  expect(deps.reads).toEqual([]);
  expect(resources).toMatchObject({
    filesKnown: false,
    planning: [{ key: 'world', source: 'record' }],
    rows: [{ state: 'settled', summary: '' }],
    mainLine: null,
    relations: [],
    tension: [],
  });
  expect(resources).not.toHaveProperty('fileReadFailed');
});

test.each([
  ['fails', new Error('offline'), 'offline'],
  ['is malformed', [{ id: 1, type: 'file', path: 'a', name: 'a' }], '作品目录数据格式错误'],
  [
    'is malformed further down',
    [
      {
        id: 'a',
        type: 'dir',
        path: 'a',
        name: 'a',
        children: [{ id: 'b', type: 'link', path: 'a/b', name: 'b' }],
      },
    ],
    '作品目录数据格式错误',
  ],
])('a tree that %s is no book without chapters', async (_, tree, message) => {
  await expect(loadBookResources('W', {}, bookWith({}, { 'node:tree': tree }))).rejects.toThrow(message);
});

test.each([
  ['the bases fail', { 'knowledge:bases': new Error('offline') }, 0],
  ['the entries fail', { ...canonOf([]), 'knowledge:entries': new Error('offline') }, 0],
  ['the entries are no list', { ...canonOf([]), 'knowledge:entries': { items: 'x' } }, 0],
  ['an entry fails', { ...canonOf([entry('甲')]), 'knowledge:entry-get': new Error('offline') }, 0],
  ['an entry is not the listed one', { ...canonOf([entry('甲')]), 'knowledge:entry-get': entry('乙') }, 0],
  ['a listed entry has no version', canonOf([entry('丙'), entry('丁', { updatedAt: undefined })]), 1],
  [
    'an entry stays older than its listing',
    { ...canonOf([entry('戊')]), 'knowledge:entry-get': entry('戊', { updatedAt: '0' }) },
    1,
  ],
  ['a canon base names no book', { 'knowledge:bases': { items: [{ id: 'b', kind: 'canon' }] } }, 0],
])('the setting collection counts as incomplete when %s', async (_, answers, sections) => {
  const { canon, canonReadFailed } = await loadBookResources('W', {}, bookWith({}, answers));
  expect(canonReadFailed).toBe(true);
  expect(canon.world).toHaveLength(sections);
});

test('the settings that were read stay while the service is away', async () => {
  const answers = canonOf([entry('庚')]);
  await loadBookResources('W', {}, bookWith({}, answers));
  // As when the page is opened again.
  forgetRecords('W');
  const away = { ...answers, 'knowledge:bases': new Error('offline') };
  const { canon, canonReadFailed } = await loadBookResources('W', {}, bookWith({}, away));
  expect(canonReadFailed).toBe(true);
  expect(canon.world).toMatchObject([{ entryId: '庚' }]);
});

test('an entry is fetched once for each version, and afresh when the core still has the old one', async () => {
  const asked: object[] = [];
  const load = (updatedAt: string) => {
    const listed = entry('己', { updatedAt });
    const get = (arg: { fresh?: boolean }) => {
      asked.push(arg);
      return { ...listed, updatedAt: arg.fresh ? updatedAt : '1' };
    };
    return loadBookResources('W', {}, bookWith({}, { ...canonOf([listed]), 'knowledge:entry-get': get }));
  };
  await load('1');
  await load('1');
  expect(asked).toEqual([{ id: '己' }]);
  expect((await load('2')).canonReadFailed).toBe(false);
  expect(asked.slice(1)).toEqual([{ id: '己' }, { id: '己', fresh: true }]);
});

test('of a large setting collection the characters are read, then the rest in the author’s order', async () => {
  const many = Array.from({ length: 85 }, (_, at) =>
    entry(`n${at}`, { sortOrder: 85 - at, category: at < 5 ? 'faction' : 'world' }),
  );
  const others = [
    entry('off', { enabled: false }),
    entry('note', { category: 'note' }),
    entry('苏瑶', { category: 'character', sortOrder: 99 }),
  ];
  const { canon, canonLimited } = await loadBookResources(
    'W',
    {},
    bookWith({}, canonOf([...many, ...others])),
  );
  expect(canon.characters).toHaveLength(1);
  expect(canon.world).toHaveLength(79);
  expect(canonLimited).toEqual({ limit: 80, omitted: 6, categories: ['faction', 'world'] });
});

test('plans that are there and cannot be read are named', async () => {
  const files = {
    '立项规划/第3步-世界观.md': null,
    '立项规划/锚点卡.md': null,
    '立项规划/成长阶梯.md': '',
    '立项规划/爽点计划.md': null,
  };
  const deps = bookWith(files, { 'knowledge:plan-list': new Error('offline') });
  expect(await loadBookResources('W', {}, deps)).toMatchObject({
    planningReadFailed: true,
    fileReadFailed: { planning: ['世界观'], ladder: true, anchor: true, thrills: true },
  });
});

test('of a long book the newest summaries are read', async () => {
  const numbers = Array.from({ length: 320 }, (_, at) => String(at + 1).padStart(3, '0'));
  const files = Object.fromEntries(
    numbers.flatMap((number) => [
      [`正文/第${number}章.md`, '字'],
      [`章节结算/第${number}章-摘要.md`, summary('')],
    ]),
  );
  const { summaryWindow, tension } = await loadBookResources('long', {}, bookWith(files));
  expect(summaryWindow).toEqual({ limit: 300, fromChapter: 21 });
  expect(tension).toHaveLength(300);
});
