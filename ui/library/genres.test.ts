import { expect, test } from 'vitest';
import {
  defaultPresetFor,
  GENRE_LABELS,
  GENRE_LIBRARY,
  GENRE_TARGET_FIELDS,
  type GenreTarget,
  genreBlock,
  genreProfileOf,
  genreRulesFor,
  isGenreTarget,
} from './genres';
import { focusForBook } from './ladder-focus';
import { PLAN_PRESETS } from './texts/plan-presets';

test.each([
  ['  仙侠 ', '仙侠'],
  ['东方玄幻', '玄幻'],
  ['玄幻小说', '玄幻'],
  ['古代言情小说', '古言'],
  ['都市修仙', '仙侠'],
  ['诗歌', undefined],
  ['其他', undefined],
  ['  ', undefined],
  [undefined, undefined],
])('the genre %j is written by the rules of %s', (text, label) => {
  expect(genreProfileOf(text)?.label).toBe(label);
});

test('the author switches the rules off and on again', () => {
  expect(genreRulesFor({ genre: '玄幻', genreRulesOff: true })).toBeNull();
  expect(genreRulesFor({ genre: '玄幻' })?.key).toBe('xuanhuan');
});

test('every genre says something to every step, with a preset and growth axes that exist', () => {
  const targets = Object.keys(GENRE_TARGET_FIELDS) as GenreTarget[];
  const silent = GENRE_LIBRARY.flatMap((genre) =>
    targets.filter((target) => !genreBlock(genre, target)).map((target) => `${genre.label} ${target}`),
  );
  expect(silent).toEqual([]);
  expect(new Set(GENRE_LIBRARY.flatMap(({ presetId }) => presetId ?? []))).toEqual(
    new Set(PLAN_PRESETS.map(({ id }) => id)),
  );
  const free = focusForBook('').summary;
  const without = GENRE_LIBRARY.filter(({ ladderKey }) => focusForBook('', ladderKey).summary === free);
  expect(without.map(({ label }) => label)).toEqual(['脑洞', '同人']);
  expect(GENRE_LABELS.join('')).toBe(
    '玄幻仙侠奇幻武侠都市系统科幻末世悬疑规则怪谈无限流历史言情古言种田快穿文娱脑洞同人其他',
  );
  expect([defaultPresetFor('系统'), defaultPresetFor('都市爽文')]).toEqual(['', 'urban']);
});

test('an audit is shown the questions and the banned words of a period genre', () => {
  const genre = genreProfileOf('仙侠')!;
  expect(genreBlock(genre, 'audit').split('\n')).toEqual([
    '## 题材规范：按《仙侠》（用于本步：审稿）',
    expect.stringContaining('不是本书设定'),
    '- 审稿时额外检查：',
    ...genre.audit.map((question) => `  - ${question}`),
    '- 禁用词（正文与对白都不要出现）：OK、拜拜、帅哥、老铁、搞定、打卡、内卷、颜值',
    '题材检查项发现的问题照样要有原文证据；dimension 写「题材」。',
  ]);
  expect(genreBlock(genreProfileOf('玄幻'), 'write')).not.toContain('禁用词');
  expect(genreBlock(null, 'write')).toBe('');
});

test.each([
  [1, true],
  [3, true],
  [4, false],
  [0, false],
  [undefined, false],
])('the scenes of chapter %s look to the opening: %s', (chapter, opening) => {
  expect(genreBlock(genreProfileOf('玄幻'), 'scene', { chapter }).includes('- 开篇：')).toBe(opening);
});

test('only the own targets are targets', () => {
  expect(['packaging', 'toString', 'hook-plan'].filter(isGenreTarget)).toEqual(['packaging']);
});
