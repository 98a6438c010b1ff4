// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest';
import type { Invoke } from '../state/request';
import {
  ensureShortTaxonomy,
  FALLBACK_SHORT_TAXONOMY,
  loadCachedShortTaxonomy,
  sanitizeShortTaxonomy,
  sanitizeShortTrend,
  taxonomyCategories,
} from './taxonomy';

const entry = (id: string, more = {}) => ({ id, name: id.toUpperCase(), ...more });
const published = (patch = {}) => ({
  version: '7',
  payload: {
    channels: [entry('f'), entry('m')],
    genres: [entry('g', { channels: ['x'] }), entry('h', { channels: ['m'], hint: ' 提示 ' }), entry('f')],
    tags: [entry('g'), entry('t', { aliases: ['别名', ''] })],
    ...patch,
  },
});

beforeEach(() => localStorage.clear());

test('an id counts once, and a genre without a known channel belongs to all', () => {
  const { payload, version } = sanitizeShortTaxonomy(published())!;
  expect(payload.genres).toEqual([
    { id: 'g', name: 'G', sort: 0, channels: ['f', 'm'] },
    { id: 'h', name: 'H', sort: 0, channels: ['m'], hint: '提示' },
  ]);
  expect(payload.tags).toEqual([{ id: 't', name: 'T', sort: 0, aliases: ['别名'] }]);
  expect([version, payload.schema, payload.platform]).toEqual(['7', 1, 'tomato-short']);
  expect(sanitizeShortTaxonomy(FALLBACK_SHORT_TAXONOMY)).toEqual(FALLBACK_SHORT_TAXONOMY);
});

test('whoever asks at the same time gets one answer; a useless one leaves the cache alone', async () => {
  const invoke = vi.fn(async (): Promise<unknown> => published());
  vi.stubGlobal('nimbra', { invoke });
  const [one, other] = await Promise.all([ensureShortTaxonomy(), ensureShortTaxonomy()]);
  expect(one).toBe(other);
  expect(invoke).toHaveBeenCalledOnce();
  invoke.mockResolvedValue(published({ genres: [] }));
  await expect(ensureShortTaxonomy()).rejects.toThrow('短篇类目格式不对');
  expect(loadCachedShortTaxonomy()).toEqual(one);
});

test('the categories of the topic prompt carry the name of their first channel', async () => {
  const engine = (answer: unknown) => ({ invoke: (async () => answer) as unknown as Invoke });
  const categories = await taxonomyCategories(engine(FALLBACK_SHORT_TAXONOMY));
  expect(categories?.find(({ name }) => name === '年代')?.channelName).toBe('女频');
  expect(await taxonomyCategories(engine(null))).toBeNull();
});

test.each([
  [{ day: '2026-03-07', payload: { newTags: [entry('a')], honesty: ['边界'] } }, false],
  [{ day: '', payload: { summary: '总评' } }, false],
  [{ day: '2026-03-07', payload: { rising: [{ id: 'a' }] } }, true],
])('%j is a trend: %s', (value, isTrend) => {
  expect(sanitizeShortTrend(value) !== null).toBe(isTrend);
});
