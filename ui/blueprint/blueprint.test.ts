import { describe, expect, test } from 'vitest';
import { WS } from '../oneclick/testing';
import { applyGenerated, bookLength, editField, type FieldKey } from './blueprint';
import {
  parseBlueprint,
  readBlueprint,
  replaceBlueprint,
  serializeBlueprint,
  validateField,
} from './blueprint-file';
import { FIELDS, makeBlueprint, makePlan, openBook } from './testing';

const NOW = '2026-03-06T00:00:00.000Z';

test.each<[FieldKey, unknown, string]>([
  ['synopsis', ` ${'字'.repeat(49)}\n`, '蓝图「简介」应为 50–400 字'],
  ['oneLine', 12, '蓝图「一句话简介」应为文字'],
  ['titles', { options: Array(9).fill('夜雨'), chosen: 9 }, '蓝图「书名候选」所选下标无效'],
  ['titles', { options: ['夜雨', '渡口'], chosen: 0.5 }, '蓝图「书名候选」所选下标无效'],
  ['style', { options: ['白描'], chosen: 0 }, '蓝图「文风」应为文字'],
  ['hooks', { ...FIELDS.hooks, expect: [] }, '蓝图「爽点与钩子」应有 1–5 项'],
  ['conflict', null, '蓝图「核心冲突」格式不正确'],
  ['banned', ['甲 乙'], '蓝图「禁词」不能含顿号、逗号或空白'],
  ['banned', Array(31).fill('甲'), '蓝图「禁词」应有 0–30 项'],
])('%s refuses %j', (key, value, message) => {
  expect(() => validateField(key, value)).toThrow(new Error(message));
});

test.each<[FieldKey, unknown, unknown]>([
  ['oneLine', `　${'𠮷'.repeat(60)} `, '𠮷'.repeat(60)],
  ['banned', ['甲乙', ' 甲乙', '丙'], ['甲乙', '丙']],
  ['villains', [], []],
])('%s takes %j', (key, value, stored) => expect(validateField(key, value)).toEqual(stored));

describe('the file', () => {
  const stored = makeBlueprint({ start: 'reference', reference: makePlan(['河灯']) });
  const changed = (change: object) => JSON.stringify({ ...stored, ...change });

  test('reads what was written; a length is worked out anew, and what is unknown is dropped', () => {
    const text = serializeBlueprint(stored);
    expect(text).toMatch(/^\{\n {2}"schema": "blueprint\.v1",[\s\S]*"confirmedAt": null\n\}\n$/);
    expect(parseBlueprint(text)).toEqual(stored);
    expect(parseBlueprint(changed({ length: { wanChars: 100, chapters: 999 }, mood: '好' }))).toEqual(stored);
  });

  test.each([
    ['{', '蓝图文件不是有效的 JSON'],
    ['[]', '蓝图格式不正确'],
    [changed({ schema: 'blueprint.v2' }), '蓝图版本不支持'],
    [changed({ length: { wanChars: 0 } }), '蓝图篇幅应为 1–1000 万字'],
    [changed({ track: { genre: '', channel: '', tags: [] } }), '蓝图应为 1–20 字'],
    [changed({ confirmedAt: undefined }), '蓝图时间格式无效'],
    [changed({ reference: undefined }), '蓝图「参考书」格式不正确'],
    [
      changed({ reference: { ...makePlan(), items: Array(9).fill(makePlan().items[0]) } }),
      '蓝图「参考书」写法类型不能重复',
    ],
    [
      changed({ fields: { ...stored.fields, world: { value: '渡口', origin: 'me' } } }),
      '蓝图「世界观」来源无效',
    ],
  ])('refuses %.60s', (text, message) => expect(() => parseBlueprint(text)).toThrow(new Error(message)));

  test('a missing file is no blueprint; one that cannot be read is a failure', async () => {
    const { deps, files } = openBook();
    expect(await readBlueprint(deps.invoke, WS)).toBeNull();
    files.set('立项规划/蓝图.json', '{');
    await expect(readBlueprint(deps.invoke, WS)).rejects.toThrow('不是有效的 JSON');
  });

  test('a new blueprint leaves a copy of the one that its author worked on', async () => {
    const edited = editField(makeBlueprint(), 'world', '只许一条船开', NOW);
    const { deps, files } = openBook(edited);
    await replaceBlueprint(deps.invoke, WS, makeBlueprint({ start: 'inspire' }));
    await replaceBlueprint(deps.invoke, WS, makeBlueprint());
    const copies = [...files].filter(([path]) => path.startsWith('立项规划/蓝图草稿/'));
    expect(copies.map(([, text]) => parseBlueprint(text))).toEqual([edited]);
  });
});

test('an edit settles a field; one that changes nothing leaves the blueprint as it is', () => {
  const blueprint = makeBlueprint();
  const { core, middle, surface } = FIELDS.conflict;
  expect(editField(blueprint, 'conflict', { core, surface, middle }, NOW)).toBe(blueprint);
  const edited = editField(blueprint, 'oneLine', '渡口只在雨夜开船', NOW);
  expect(edited).toMatchObject({ fields: { oneLine: { origin: 'confirmed' } }, updatedAt: NOW });
});

test('the assistant replaces what is its own, or the one field that it was asked for', () => {
  const settled = editField(makeBlueprint({ fromAuthor: ['world'] }), 'banned', ['甲'], NOW);
  const news = { world: '新', banned: ['乙'], oneLine: '新' };
  const all = applyGenerated(settled, news, 'all', NOW).fields;
  expect([all.world.value, all.banned.value, all.oneLine.value]).toEqual([FIELDS.world, ['甲'], '新']);
  const one = applyGenerated(settled, news, 'banned', NOW).fields;
  expect([one.banned, one.oneLine.value]).toEqual([{ value: ['乙'], origin: 'ai' }, FIELDS.oneLine]);
  expect(applyGenerated(settled, { world: '新' }, 'all', NOW)).toBe(settled);
});

test.each([
  [1, 5, 1],
  [30, 150, 3],
  [1000, 5000, 100],
])('%i 万字 make %i chapters in %i volumes', (wanChars, chapters, volumes) =>
  expect(bookLength(wanChars)).toEqual({ wanChars, chapters, volumes }),
);
