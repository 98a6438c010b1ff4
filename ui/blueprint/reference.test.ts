import { expect, test } from 'vitest';
import { REF_PLAN_PATH } from '../book/layout';
import { WS } from '../oneclick/testing';
import { parseBlueprint } from './blueprint-file';
import { analyzeReference, generateFromReference, pickSections, referenceBlueprintBody } from './reference';
import { parseReferenceDraft, withLevel } from './reference-draft';
import { mergeReferenceBanned, SLOTS } from './reference-plan';
import { parseReferenceResult } from './reference-result';
import { FIELDS, makePlan, openBook } from './testing';

const section = (idx: number, text: string) => ({ idx, title: `第${idx}章`, text });

test.each([
  ['all that fits', [9000, 11_000], 1, 9, [9000, 11_000], false],
  ['the last chapter is cut', [9000, 12_000, 5], 1, 3, [9000, 11_000], true],
  ['a chapter beyond the limit is not begun', [20_000, 5], 1, 2, [20_000], true],
  ['only the range', [5, 6, 7], 2, 2, [6], false],
  ['beyond the book', [5], 4, 9, [], false],
])('picking chapters: %s', (_, sizes, from, to, taken, cut) => {
  // Each character outside the basic plane counts once, and is never halved.
  const all = sizes.map((size, at) => section(at + 1, '𠮷'.repeat(size)));
  const picked = pickSections(all, from, to);
  expect(picked.sections.map(({ text }) => [...text].length)).toEqual(taken);
  expect(picked).toMatchObject({ cut, chars: taken.reduce((sum, size) => sum + size, 0) });
});

const SOURCES = [section(1, '河上漂着三盏灯，没有人认得，是谁在夜里放的。林小河守着渡口。')];
const item = (slot: string) => ({
  slot,
  original: '原作',
  quotes: [],
  transfer: '用一件小事带出旧案',
  exclusive: [],
  risk: 'low',
});
const resultWith = (change: object, at = 0) =>
  JSON.stringify({
    summary: '摘要',
    warning: '',
    items: SLOTS.map((slot, place) => ({ ...item(slot), ...(place === at ? change : {}) })).toReversed(),
  });

test.each([
  [{ quotes: [{ chapter: '第1章', quote: '河上漂着两盏灯' }] }, /短证据在所选章节里找不到：河上漂着两盏灯$/],
  [{ quotes: [{ chapter: '第2章', quote: '河上漂着三盏灯' }] }, /找不到/],
  [{ exclusive: ['林小河'], transfer: '像林小河那样守' }, '「故事引擎」可带走的部分还含原书专名「林小河」'],
  [{ transfer: '三盏灯——没有人认得是谁在夜里' }, '「故事引擎」可带走的部分照抄了原文'],
  [{ slot: 'narrative' }, '写法类型不能重复'],
  [{ risk: 'none' }, '「故事引擎」照搬风险无效'],
  [{ original: '' }, '原作做法应为 1–300 字'],
])('a study with %j is refused', (change, message) =>
  expect(() => parseReferenceResult(resultWith(change), SOURCES, 'medium')).toThrow(message),
);

test('a sound study comes in slot order, with the uses of its level', () => {
  const quotes = [{ chapter: '第1章', quote: '没有人认得，是谁' }];
  // Eleven characters in a row are no copy yet.
  const sound = resultWith({ quotes, transfer: '没有人认得是谁在夜里，来' });
  const { items } = parseReferenceResult(sound, SOURCES, 'deep');
  expect(items.map(({ slot }) => slot)).toEqual(SLOTS);
  expect(items.flatMap(({ slot, use }) => (use === 'mine' ? [slot] : []))).toEqual([
    'character-design',
    'world-mechanism',
  ]);
});

const STUDY = { bookTitle: '夜雨', refTitle: '灯'.repeat(80), range: '第 1–1 章', genre: '悬疑' } as const;

test('from the study to the blueprint: the plan is kept until it is used', async () => {
  const book = openBook();
  const study = analyzeReference(book.deps, WS, { ...STUDY, level: 'light', sections: SOURCES });
  await book.answer('立项规划/蓝图草稿/reference.json', resultWith({ exclusive: ['林小河'] }));
  const found = await study;
  if (!found.ok) throw new Error(found.message);
  const draft = parseReferenceDraft(book.files.get(REF_PLAN_PATH)!);
  expect(draft).toMatchObject({ plan: found.plan, genre: '悬疑', channel: '' });
  expect([...draft.plan.book]).toHaveLength(60);
  expect([...book.files.keys()]).toEqual([REF_PLAN_PATH]);

  const input = { bookTitle: '夜雨', genre: '悬疑', channel: '', wanChars: 30, overall: '只借节奏' } as const;
  const made = generateFromReference(book.deps, WS, { ...input, plan: draft.plan });
  await book.answer('立项规划/蓝图草稿/blueprint.json', { fields: FIELDS }, 2);
  expect(await made).toMatchObject({ ok: true });
  expect([...book.files.keys()]).toEqual(['立项规划/蓝图.json']);
  const { reference, fields } = parseBlueprint(book.files.get('立项规划/蓝图.json')!);
  expect(reference).toEqual(draft.plan);
  expect(fields.banned.value).toEqual(['林小河', ...FIELDS.banned]);
});

test('too many names of the reference are refused before anything is asked', async () => {
  const names = Array.from({ length: 31 }, (_, at) => `人${at}`);
  const plan = { ...makePlan(), items: makePlan().items.map((each) => ({ ...each, exclusive: names })) };
  const { deps, core } = openBook();
  const input = { bookTitle: '夜雨', genre: '悬疑', channel: '', wanChars: 30, overall: '' } as const;
  expect(await generateFromReference(deps, WS, { ...input, plan })).toEqual({
    ok: false,
    cancelled: false,
    message: '参考书有 31 个短专名，超过禁词上限 30 个。请缩小参考范围后重新拆解',
  });
  expect(core.sent).toEqual([]);
  expect(
    mergeReferenceBanned(['甲', '人0'], makePlan(['人0', '人 1', '十一个字的名字不算短专名啊'])),
  ).toEqual(['人0', '甲']);
});

test('what is skipped is not in the prompt; another level voids what was decided', () => {
  const plan = makePlan(['河灯']);
  const [first, second, ...rest] = plan.items;
  const items = [{ ...first!, use: 'skip' }, { ...second!, use: 'mine', how: '换成雨' }, ...rest] as const;
  const input = { bookTitle: '夜雨', genre: '悬疑', channel: '', wanChars: 30, overall: '只借节奏' } as const;
  const body = referenceBlueprintBody({ ...input, plan: { ...plan, items } });
  expect(body).toContain(
    '## 每一项写法怎么用\n\n情节结构（换成我的）：做法；作者自己的设定：换成雨\n\n冲突引擎（保留）：做法；怎么改：按上面的做法\n\n',
  );
  expect(body).toContain('## 整体要求\n\n只借节奏\n\n禁止出现（原作专属）：河灯\n\n');
  const draft = {
    plan: { ...plan, items },
    summary: '摘要',
    warning: '',
    overall: '',
    genre: '悬疑',
  } as const;
  const reset = withLevel({ ...draft, channel: '' }, 'light').plan;
  expect(reset.level).toBe('light');
  expect(reset.items.slice(0, 4).map(({ use, how }) => use + how)).toEqual(['keep', 'keep', 'keep', 'adapt']);
});
