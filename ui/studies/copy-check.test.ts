import { expect, test } from 'vitest';
import { checkStyleOutput, hasProblem } from './copy-check';
import { extractNames } from './names';

const SOURCE = '雨点落在瓦上，起初疏，后来连成一片。沈青说：“走。”沈青说：“快。”我和沈青没有回头。';
const grams = (result: unknown) => checkStyleOutput(result, SOURCE).grams.map(({ gram }) => gram);

test('a result that only learned has no problem', () => {
  const check = checkStyleOutput({ 骨架: '先压后放，用环境声代替情绪', 数: 3 }, SOURCE);
  expect(check).toMatchObject({ grams: [], names: [], scanned: 1 });
  expect(hasProblem(check)).toBe(false);
});

test('a copied run is found whatever its punctuation, and is shown as far as it goes', () => {
  expect(grams({ 例: ['他写：落在瓦上起初——疏，后来！随后转场'] })).toEqual(['落在瓦上起初疏后来']);
  expect(grams('甲乙雨点落在瓦上起初疏后来，丙丁，初疏后来连成一片沈青说')).toEqual([
    '雨点落在瓦上起初疏后来',
    '初疏后来连成一片沈青说',
  ]);
  expect(grams('落在瓦上起初疏')).toEqual([]);
});

test('names count only where the result has to be free of them', () => {
  const result = { 研究: '沈青总是先走', 模板: '一个总是先走的人', 更多: { 例: '老周' } };
  const namesIn = (nameScopeKeys?: string[]) =>
    checkStyleOutput(result, SOURCE, { nameScopeKeys, extraNames: ['沈青', ' 老周 ', '周'] }).names;
  expect(namesIn()).toEqual([
    { name: '沈青', count: 2, via: 'speaker', leakedIn: '沈青总是先走' },
    { name: '老周', count: 0, via: 'speaker', leakedIn: '老周' },
  ]);
  expect(namesIn(['模板', '没有'])).toEqual([]);
  expect(namesIn(['更多']).map(({ name }) => name)).toEqual(['老周']);
});

test('a copy of many pages does not hold up the window', () => {
  const text = Array.from({ length: 60_000 }, (_, at) =>
    String.fromCodePoint(0x4e00 + ((at * 7919) % 9973)),
  ).join('');
  expect(checkStyleOutput({ text: text.slice(0, 4_000) }, text).grams[0]!.gram).toHaveLength(4_000);
  const laughter = '哈'.repeat(50_000);
  expect(checkStyleOutput({ text: laughter.slice(0, 500) }, laughter).grams).not.toEqual([]);
});

test.each([
  ['spoken once', '沈青说：走。', []],
  ['spoken twice, and nobody refers to it', '沈青说：走。沈青说：快。', []],
  ['spoken twice and referred to', '沈青说：走。沈青道：快。灯是沈青的。', ['沈青']],
  ['spoken four times', '沈青说。沈青说。沈青说。沈青说。', ['沈青']],
  ['no name: a pronoun, a word of speech', '我和他们说。他们说。他们说。他们说。我想说。', []],
  ['a run that keeps coming back', '青云宗了！'.repeat(9), ['青云宗']],
  [
    'the longer run takes the place of its parts',
    '在青云剑宗门前了。'.repeat(3) + '青云剑宗了。'.repeat(9),
    ['青云剑宗'],
  ],
  ['an ordinal', '第三层了。'.repeat(9), []],
])('names in a text: %s', (_, text, names) => {
  expect(extractNames(text).map(({ name }) => name)).toEqual(names);
});
