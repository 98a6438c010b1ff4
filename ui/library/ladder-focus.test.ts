import { afterEach, expect, test } from 'vitest';
import { validateLadder } from '../book/growth-check';
import { parseGrowthLadder } from '../book/growth-ladder';
import { genreProfileOf } from './genres';
import { buildLadderPrompt, buildLadderRepairPrompt, focusForBook, skeleton } from './ladder-focus';
import { registerRemotePresets } from './plan-presets';

afterEach(() => registerRemotePresets([], []));

const SEA = {
  id: 'sea',
  title: '海上',
  genres: [],
  summary: '',
  promise: '看潮水',
  requirements: ['写海'],
  methods: '',
};

test.each([
  ['fantasy', 'urban', '玄幻：'],
  ['', 'qihuan', '奇幻：'],
  ['下架了', 'romance', '言情：'],
  ['sea', 'romance', '海上：按作者的创作方向选择主轴'],
  ['', undefined, '自由规划：'],
  ['toString', 'toString', '自由规划：'],
])('the direction %j and the genre %j grow along "%s"', (presetId, ladderKey, summary) => {
  registerRemotePresets([SEA], []);
  expect(focusForBook(presetId, ladderKey).summary).toContain(summary);
});

const prompt = (input: Partial<Parameters<typeof buildLadderPrompt>[0]> = {}) =>
  buildLadderPrompt({ title: '夜雨', today: '2026-01-02', exists: false, ...input });

test('a direction of the service names no main axis; a love story has no power', () => {
  registerRemotePresets([SEA], []);
  expect(prompt({ presetId: 'sea' })).not.toContain('（主轴）');
  expect(prompt({ presetId: 'sea' })).toContain('## 作者选择的创作方向\n海上\n阅读承诺：看潮水\n- 写海\n');
  const love = prompt({ presetId: 'romance' });
  for (const power of ['力量体系：', '力量：', 'P1']) expect(love).not.toContain(power);
});

test.each([
  [12, 12],
  [20, 20],
  [40, 30],
  [61, 31],
  [200, 100],
])('a book of %i chapters is planned up to chapter %i', (targetChapters, half) => {
  expect(prompt({ targetChapters })).toContain(
    `；只给前半程（到约第 ${half} 章）写章节范围，之后写「待定」；全书计划 ${targetChapters} 章，任何范围都不得超过它；`,
  );
});

test('a revision reads the old ladder first; remarks and genre rules end the task', () => {
  const text = prompt({
    exists: true,
    extra: ' 境界少一点 ',
    genre: genreProfileOf('玄幻'),
    anchor: { version: 4 },
  });
  expect(text).toContain('# 任务：为《夜雨》修订「成长阶梯」');
  expect(text).toMatch(
    /`立项规划\/成长阶梯\.md` 已存在[\s\S]+## 作者意见（优先于上面的默认做法）\n境界少一点\n\n## 题材规范/,
  );
  expect(text).toContain('- 锚点版本：4\n');
  expect(prompt()).toContain('- 锚点版本：1\n');
  expect(prompt()).not.toContain('全书计划');
});

test('a wording of the book replaces the task and nothing else', () => {
  const text = prompt({ variantBody: '《{{title}}》{{existsNote}}{{foo}}', exists: true });
  expect(text.split('\n')[0]).toMatch(/^《夜雨》`立项规划\/成长阶梯\.md` 已存在：.+\{\{foo\}\}$/);
  expect(text).toContain('「 · 」两边各留一个空格）\n# 成长阶梯\n- 版本：1\n- 更新时间：2026-01-02\n');
  expect(text.endsWith('\n写完只回复一句：「已写入 立项规划/成长阶梯.md」。')).toBe(true);
});

test('the layout that the assistant copies is one that the ladder is read from', () => {
  const ladder = parseGrowthLadder(skeleton(focusForBook('fantasy').axes, 3, '2026-01-02'))!;
  expect(ladder).toMatchObject({ version: 1, anchorVersion: 3, updatedAt: '2026-01-02' });
  expect(ladder.ladders.map(({ axis, title, prefix }) => [axis, title, prefix])).toEqual([
    ['power', '修炼境界', 'P'],
    ['wealth', '', 'W'],
    ['status', '', 'S'],
  ]);
  expect([ladder.resources.length, ladder.relations.links.length, ladder.timeline.length]).toEqual([2, 1, 3]);
});

test('a repair lists every error and the first eight warnings', () => {
  const warnings = Array.from({ length: 11 }, (_, at) => ({ level: 'warn' as const, text: `提醒${at}` }));
  const broken = parseGrowthLadder('## 力量体系（P）\n- P1 · 入门\n## 资源\n- R1 · 丹药 · 适用：P9')!;
  const errors = validateLadder(broken).filter(({ level }) => level === 'error');
  const text = buildLadderRepairPrompt({ findings: [...warnings, ...errors], targetChapters: 60 });
  expect(errors.length).toBeGreaterThan(0);
  for (const error of errors) expect(text).toContain(`\n- ${error.text}\n`);
  expect(text).toContain('- 提醒7\n\n## 提醒');
  expect(text).toContain('不超过第 60 章');
  expect(buildLadderRepairPrompt({ findings: errors })).not.toMatch(/能一起修|不超过第/);
});
