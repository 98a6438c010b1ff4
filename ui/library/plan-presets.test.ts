// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import {
  adopt,
  allPlanPresets,
  buildPlanPresetHint,
  builtinPlanPresetLib,
  defaultPlanPresetFor,
  emptyChoice,
  loadPlanPresetChoice,
  savePlanPresetChoice,
} from './plan-presets';
import { extrasFor, parsePayload } from './preset-library';

const published = {
  version: '7',
  payload: {
    genres: [{ name: ' 玄幻 ', defaultPreset: '' }, { name: '' }, null],
    presets: [
      { id: 'sea', title: '海上', requirements: [' ', '', '潮'.repeat(301)], genres: ['玄幻', 3] },
      { id: 'fantasy', title: '换过的玄幻' },
      { title: '没有编号' },
    ],
    extras: [
      { text: '都用', scope: '' },
      { text: '规划用', scope: 'plan', genres: ['玄幻'] },
      { text: '成书用', scope: 'oneclick' },
    ],
  },
};

beforeEach(() => {
  localStorage.clear();
  adopt(builtinPlanPresetLib());
});
afterEach(() => vi.unstubAllGlobals());

test('a published library adds directions and replaces built-in ones', () => {
  const library = parsePayload(published)!;
  expect(library).toMatchObject({
    version: '7',
    source: 'server',
    genres: [{ name: '玄幻', defaultPreset: '' }],
    ideas: [],
  });
  expect(library.presets[0]).toMatchObject({ requirements: [' ', '潮'.repeat(300)], genres: ['玄幻'] });
  adopt(library);
  const presets = allPlanPresets();
  expect(presets.slice(0, 3).map(({ title }) => title)).toEqual(['海上', '换过的玄幻', '仙侠 · 修行群像']);
  expect(presets).toHaveLength(11);
  // The service says that 玄幻 starts freely; it says nothing of the genre's other names.
  expect([defaultPlanPresetFor(' 玄幻 '), defaultPlanPresetFor('东方玄幻')]).toEqual(['', 'fantasy']);
  expect(extrasFor(library, '玄幻', 'plan').map(({ text }) => text)).toEqual(['都用', '规划用']);
  expect(extrasFor(library, '仙侠', 'plan').map(({ text }) => text)).toEqual(['都用']);
});

test.each([[{}], [{ payload: [] }], [{ payload: { presets: [{ id: 'a' }] } }]])('%j is no library', (reply) =>
  expect(parsePayload(reply)).toBeNull(),
);

test('a failed fetch falls back to the last library, else to the copy of another window, else to the built-in one', async () => {
  const invoke = vi.fn().mockRejectedValue(new Error('断网'));
  vi.stubGlobal('nimbra', { invoke });
  const openWindow = async () => {
    vi.resetModules();
    return (await import('./plan-presets')).ensurePlanPresets;
  };
  let ensure = await openWindow();
  expect(await ensure({ refresh: false })).toMatchObject({ source: 'builtin' });
  invoke.mockRejectedValueOnce({ code: 'NOT_PUBLISHED', status: 404 });
  expect(await ensure({ refresh: false })).toMatchObject({ source: 'unpublished' });
  invoke.mockResolvedValueOnce(published);
  expect(await ensure({ refresh: false })).toMatchObject({ version: '7' });
  await ensure({ refresh: false });
  expect(invoke).toHaveBeenCalledTimes(3);
  invoke.mockResolvedValueOnce({ version: '8', payload: { presets: [{ id: 'a' }] } });
  expect(await ensure()).toMatchObject({ version: '7' });
  ensure = await openWindow();
  expect(await ensure()).toMatchObject({ version: '7', source: 'server' });
});

test('a plan starts from what suits its genre, then from what its author chose', () => {
  const load = (genre?: string) => loadPlanPresetChoice('w', 'p', { genre });
  expect(load('仙侠')).toEqual({ presetId: 'immortal', idea: '' });
  expect(load()).toEqual(emptyChoice());
  savePlanPresetChoice('w', 'p', { presetId: '下架了', idea: '雨'.repeat(800) });
  expect(load('仙侠')).toEqual({ presetId: '', idea: '雨'.repeat(800) });
  for (const broken of ['{', '3', '[]']) {
    localStorage.setItem('nimbra.planPreset.v1:w:p', broken);
    expect(load('仙侠')).toEqual(emptyChoice());
  }
});

test('a step hears of the size of the book, the direction and the idea', () => {
  const hint = (choice: Partial<ReturnType<typeof emptyChoice>>, step = 'packaging') =>
    buildPlanPresetHint({ choice: { ...emptyChoice(), ...choice }, step, title: ' ', profile: {} });
  expect(hint({})).toBe('');
  const lines = hint({ presetId: 'romance', idea: ' 两个人修一座桥 ' }).split('\n');
  expect(lines[0]).toBe('【作者选择的长篇方向：言情 · 双向成长】');
  expect(lines).toContain('本步重点：按本步任务推进已确认规划。');
  expect(lines.slice(-2)).toEqual(['【我的故事想法】', '两个人修一座桥']);
  const sized = { title: '夜雨', profile: { targetChapters: 200, targetWords: 3000 } };
  expect(buildPlanPresetHint({ choice: emptyChoice(), step: 'idea', ...sized })).toBe(
    '本书书名：夜雨\n计划篇幅：200章。规划章数按本书目标安排，模板示例章数不作为硬限制。\n单章目标：约3000字。',
  );
});
