import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { rememberDeclined } from '../state/declined-prompts';
import { DEFAULT_RADAR_INPUT } from './radar';
import { createRadarSession, inputKey } from './radar-session';
import { createDesk, WS } from './testing';

const PATH = '选题雷达/20260203-040506007-雷达.json';
const RESULT = JSON.stringify({ candidates: [{ title: '甲' }] });

let desk: ReturnType<typeof createDesk>;
let stored: Map<string, string>;
let toasts: string[];
let handed: string[];
let now: Date;

beforeEach(() => {
  desk = createDesk('');
  [stored, toasts, handed] = [new Map(), [], []];
  now = new Date(2026, 1, 3, 4, 5, 6, 7);
});
afterEach(() => vi.unstubAllGlobals());

function open(isHosted = true) {
  const app = {
    showToast: (kind: string, text: string) => toasts.push(`${kind} ${text}`),
    handToAgentWindow: (prompt: string) => handed.push(prompt),
  };
  return createRadarSession({
    invoke: desk.invoke,
    workspaceId: WS,
    app: () => app as never,
    isHosted: () => isHosted,
    isOnShelf: () => true,
    storage: {
      getItem: (key) => stored.get(key) ?? null,
      setItem: (key, value) => void stored.set(key, value),
    },
    now: () => now,
  });
}

test('a scan holds the place of its result until the assistant has written it', async () => {
  const session = open();
  await session.generate();
  expect(desk.files[PATH]).toContain('"pending": true');
  expect(handed[0]).toContain(`\`${PATH}\``);
  await session.check('poll');
  expect(session.store.getState().phase).toBe('awaiting');
  desk.files[PATH] = '{"candidates": []}';
  await session.check('poll');
  expect(session.store.getState()).toMatchObject({
    phase: 'awaiting',
    note: '结果里没有任何趋势或候选选题',
  });
  desk.files[PATH] = RESULT;
  await session.check('poll');
  expect(session.store.getState()).toMatchObject({ phase: 'result', scan: null, note: '' });
});

test('a scan whose prompt made room for another one is handed over again', async () => {
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => void stored.set(key, value),
  });
  const session = open();
  await session.generate();
  now = new Date(2026, 1, 3, 5);
  rememberDeclined(WS, { at: now.getTime(), prompt: handed[0]! });
  await session.check('poll');
  expect(session.store.getState().note).toMatch(/^助手没有写完/);
  now = new Date(2026, 1, 3, 6);
  session.handAgain();
  await session.check('poll');
  expect([handed.length, session.store.getState().note]).toEqual([2, '']);
});

test('a result that cannot be read is not called missing', async () => {
  const session = open();
  await session.generate();
  desk.before = (channel) => {
    if (channel === 'file:read') throw Object.assign(new Error('断开'), { code: 'HOST_OFFLINE' });
  };
  await session.check('poll');
  expect(toasts).toEqual([]);
  await session.check('manual');
  expect(toasts).toEqual([expect.stringMatching(/^err 读取「.*失败/)]);
});

test('the answer to a scan that was given up shows nothing', async () => {
  const session = open();
  await session.generate();
  desk.files[PATH] = RESULT;
  const late = session.check('poll');
  session.backToForm();
  await late;
  expect(session.store.getState()).toMatchObject({ phase: 'form', result: null });
});

test('of the earlier results that were asked for, the last one shows', async () => {
  const session = open();
  for (const title of ['甲', '乙']) desk.files[title] = JSON.stringify({ candidates: [{ title }] });
  await Promise.all([session.openHistory('甲'), session.openHistory('乙')]);
  expect(session.store.getState().result?.radar.candidates[0]?.title).toBe('乙');
  const late = session.openHistory('甲');
  session.backToForm();
  await late;
  expect(session.store.getState().phase).toBe('form');
});

test('a book that lies elsewhere takes a pasted result, and nothing is handed over', async () => {
  const session = open(false);
  await session.generate();
  expect(toasts).toEqual(['err 云端助手 只能写本机托管的空间。先在「目录与托管」把这个空间接管到本机']);
  await session.copyOnly();
  session.setPasted('你好');
  await session.takePasted();
  expect(session.store.getState().note).toMatch(/^结果不是合法 JSON/);
  expect(desk.files).toEqual({});
  session.setPasted(`好了：\n${RESULT}`);
  await session.takePasted();
  expect(desk.files[PATH]).toBe(JSON.stringify(JSON.parse(RESULT), null, 2));
  expect(session.store.getState()).toMatchObject({ phase: 'result', history: [{ path: PATH }] });
  expect(handed).toEqual([]);
});

test('the form survives whatever the storage holds, and the service fills it only when there is none', () => {
  stored.set(inputKey(WS), '{"genres": "悬疑", "count": "x", "other": 1}');
  const session = open();
  expect(session.store.getState().input).toEqual({ ...DEFAULT_RADAR_INPUT, genres: '悬疑' });
  session.offerInput({ ...DEFAULT_RADAR_INPUT, genres: '言情' });
  expect(session.store.getState().input.genres).toBe('悬疑');
  stored.set(inputKey(WS), '{');
  const fresh = open();
  fresh.offerInput({ ...DEFAULT_RADAR_INPUT, genres: '言情' });
  expect(JSON.parse(stored.get(inputKey(WS))!).genres).toBe('言情');
});
