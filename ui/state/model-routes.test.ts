import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import {
  clearServerRecommended,
  countRouted,
  loadGlobalRoutes,
  refreshServerRecommended,
  resolveRoute,
  routeStageLabel,
  sanitizeRoutes,
  saveGlobalRoutes,
  subscribeGlobalRoutes,
  waitForServerRecommended,
  withStageRoute,
} from './model-routes';

const ref = (modelId: string, providerId = 'p') => ({ providerId, modelId });

/** A core whose answers the test gives one by one. */
function fakeCore() {
  const asked: { channel: string; answer: (value: unknown) => void; fail: () => void }[] = [];
  const invoke = (channel: string) =>
    new Promise((answer, reject) => {
      asked.push({ channel, answer, fail: () => reject(new Error('offline')) });
    });
  vi.stubGlobal('nimbra', { invoke });
  const gateway = (id: string, models: string[], more = {}) => ({
    id,
    managed: 'nimbra',
    enabled: true,
    hasKey: true,
    models: models.map((model) => ({ id: model })),
    ...more,
  });
  return {
    asked,
    /** Answers the two requests of one refresh. */
    recommend(refresh: number, stageRecommended: Record<string, string>) {
      const [preset, providers] = asked.slice(refresh * 2);
      preset!.answer({ matched: null, stageRecommended });
      providers!.answer({
        providers: [
          gateway('off', ['lark'], { enabled: false }),
          gateway('cloud', ['lark', 'egret']),
          gateway('cloud-2', ['lark']),
          gateway('own', ['mine'], { managed: undefined }),
        ],
      });
    },
  };
}

beforeEach(() => {
  const stored = new Map<string, string>();
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => stored.set(key, value),
  });
});

afterEach(() => {
  clearServerRecommended();
  vi.unstubAllGlobals();
});

test('keeps of stored routes only whole references of known stages', () => {
  const stored = {
    write: { providerId: 'p', modelId: '' },
    audit: { providerId: 'p', modelId: 'm', label: 'x' },
    foo: ref('m'),
  };
  expect(sanitizeRoutes(stored)).toEqual({ audit: ref('m') });
  expect(sanitizeRoutes([stored])).toEqual({});
});

test('a route map that becomes empty is none', () => {
  const routes = withStageRoute(undefined, 'write', ref('m'));
  expect(routes).toEqual({ write: ref('m') });
  expect(withStageRoute(routes, 'write', null)).toBeUndefined();
});

test('global routes survive in the storage; an unreadable value counts as none', () => {
  const heard = vi.fn();
  const unsubscribe = subscribeGlobalRoutes(heard);
  saveGlobalRoutes({ write: ref('m') });
  expect(loadGlobalRoutes()).toEqual({ write: ref('m') });
  expect(heard).toHaveBeenCalledOnce();
  unsubscribe();

  localStorage.setItem('nimbra.modelRoutes', '{');
  expect(loadGlobalRoutes()).toEqual({});
});

test("the book's choice wins over the global one, and both over the recommendation", async () => {
  const core = fakeCore();
  const done = refreshServerRecommended();
  core.recommend(0, { write: 'egret', radar: 'lark', audit: 'mine', foo: 'lark' });
  await done;
  const global = { write: ref('global') };
  expect(resolveRoute('write', { write: ref('book') }, global)).toEqual({ ref: ref('book'), from: 'book' });
  expect(resolveRoute('write', null, global)?.from).toBe('global');
  // Of two providers with the model the first one serves; a disabled one does not count.
  expect(resolveRoute('radar', null, null)).toEqual({ ref: ref('lark', 'cloud'), from: 'recommended' });
  expect(resolveRoute('audit', null, null)).toBeNull();
  expect(countRouted(null, global)).toBe(2);
  clearServerRecommended();
  expect(resolveRoute('radar', null, null)).toBeNull();
});

test('only the newest refresh counts, even when it fails, and waiting covers it', async () => {
  const core = fakeCore();
  const first = refreshServerRecommended();
  core.recommend(0, { write: 'egret' });
  await first;

  const old = refreshServerRecommended();
  const waited = waitForServerRecommended();
  refreshServerRecommended();
  core.recommend(1, { write: 'lark' });
  await old;
  for (const request of core.asked.slice(4)) request.fail();
  await waited;
  expect(resolveRoute('write', null, null)?.ref).toEqual(ref('egret', 'cloud'));
});

test('an unknown stage is called by its key', () => {
  expect([routeStageLabel('settle'), routeStageLabel('other')]).toEqual(['章节结算', 'other']);
});
