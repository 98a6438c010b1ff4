// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { PromptLibrary } from '../../common/records/library';
import { applyTemplate, resolveVariantBody, unitVariants } from './prompt-units';

const variant = (id: string, body = '正文') => ({ id, title: id, body });
const library = (...variants: ReturnType<typeof variant>[]): PromptLibrary => ({
  payload: { units: [{ key: 'anchor', variants }] },
});

beforeEach(() => {
  localStorage.clear();
  vi.resetModules();
});
afterEach(() => vi.unstubAllGlobals());

/** A window that has just opened, and the core that answers it. */
async function openWindow(...answers: readonly unknown[]) {
  const left = [...answers];
  const invoke = vi.fn(async (_channel: string, _arg: unknown) => {
    const answer = left.shift();
    if (answer instanceof Error) throw answer;
    return answer;
  });
  vi.stubGlobal('nimbra', { invoke });
  return { invoke, ...(await import('./prompt-units')) };
}

test('only variants with an id and a text of their own are offered, and a withdrawn unit has none', () => {
  const published = library(variant('standard'), variant(''), variant('空', ' \n'), variant('紧凑'));
  expect(unitVariants(published, 'anchor').map(({ id }) => id)).toEqual(['紧凑']);
  expect(resolveVariantBody(published, 'anchor', ' 紧凑 ')).toBe('正文');
  expect(resolveVariantBody(published, 'anchor', ' ')).toBeNull();
  expect(resolveVariantBody(published, 'anchor', '下架了')).toBeNull();
  const [unit] = published.payload.units;
  expect(unitVariants({ payload: { units: [{ ...unit!, selectable: false }] } }, 'anchor')).toEqual([]);
});

test.each([
  ['{{title}}和{{title}}', '夜雨和夜雨'],
  ['{{ title }}{{1a}}{{unknown}}{{toString}}', '{{ title }}{{1a}}{{unknown}}{{toString}}'],
  ['{{odd}}', '$& {{title}}'],
  ['{{none}}。', '。'],
])('%s is filled in as %s', (body, filled) => {
  expect(applyTemplate(body, { title: '夜雨', odd: '$& {{title}}', none: '' })).toBe(filled);
});

test('one request serves everybody who asks meanwhile, and a later failure keeps what is known', async () => {
  const published = library(variant('紧凑'));
  const { ensurePromptLibrary, invoke } = await openWindow(published, null, new Error('断网'));
  const both = await Promise.all([ensurePromptLibrary({ refresh: false }), ensurePromptLibrary()]);
  expect(both).toEqual([published, published]);
  expect(await ensurePromptLibrary({ refresh: false })).toEqual(published);
  expect(invoke).toHaveBeenCalledOnce();
  expect(await ensurePromptLibrary()).toEqual(published);
  expect(await ensurePromptLibrary()).toEqual(published);
  expect(invoke).toHaveBeenCalledTimes(3);
});

test('a window without a connection knows the variants seen last; without any, nothing fails', async () => {
  const offline = [new Error('断网')];
  expect(await (await openWindow(...offline)).ensurePromptLibrary()).toBeNull();

  vi.resetModules();
  const published = library(variant('紧凑'));
  await (await openWindow(published)).ensurePromptLibrary();
  vi.resetModules();
  expect(await (await openWindow(...offline)).ensurePromptLibrary()).toEqual(published);

  vi.resetModules();
  localStorage.setItem('nimbra.promptLibrary.v1', '{"at":"heute","dto":{"payload":{"units":[]}}}');
  expect(await (await openWindow(...offline)).ensurePromptLibrary()).toBeNull();
});
