import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ShelfEntry } from '../../common/records/shelf';
import { useApp } from '../state/app-store';
import { createPersonaSession } from './persona-session';
import type { StudyDeps } from './study-session';
import { createDesk, LOCAL_BOOK, WS } from './testing';

const HOUR = 3_600_000;
const PATH = '素材工坊/角色研究/夜航-林远-待确认.json';
const RESULT = JSON.stringify({ 研究对象: { 称呼: '林远' } });

let desk: ReturnType<typeof createDesk>;
let stored: Map<string, string>;
let toasts: string[];
let handed: string[];
let answer: boolean;
let now: number;

let account = 0;

beforeEach(() => {
  account += 1;
  // What one test leaves unsaved is not there for the next.
  useApp.setState({ profile: { userId: `u${account}` } });
  desk = createDesk('第一章\n林远把门推开，雨水灌了进来。\n');
  [stored, toasts, handed, answer, now] = [new Map(), [], [], true, 100 * HOUR];
});
afterEach(() => vi.unstubAllGlobals());

function open() {
  const app = {
    showToast: (kind: string, text: string) => toasts.push(`${kind} ${text}`),
    handleError: (error: Error) => toasts.push(`failed ${error.message}`),
    handToAgentWindow: (prompt: string) => handed.push(prompt),
  };
  const storage: StudyDeps['storage'] = {
    getItem: (key) => stored.get(key) ?? null,
    setItem: (key, value) => void stored.set(key, value),
    removeItem: (key) => void stored.delete(key),
  };
  return createPersonaSession({
    invoke: desk.invoke,
    workspaceId: WS,
    app: () => app as never,
    storage,
    now: () => now,
    ask: async () => answer,
  });
}
type Session = ReturnType<typeof open>;
const state = ({ study }: Session) => study.store.getState();

/** From the shelf to the prompt. */
async function prepared(): Promise<Session> {
  const session = open();
  await session.chooseBook(LOCAL_BOOK);
  session.setRole('林远');
  await session.runEvidence();
  session.genPrompt();
  return session;
}

test('a result that was pasted before its book was chosen stays, and outlives the page', async () => {
  open().study.parse(RESULT);
  const session = open();
  await session.chooseBook(LOCAL_BOOK);
  expect(state(session)).toMatchObject({ pasted: RESULT, error: '' });
  expect(state(session).result).not.toBeNull();
});

test('a prompt that its author has changed is there again, but not for somebody else', async () => {
  const first = await prepared();
  const changed = `${state(first).prompt}\n只写她说过的话。`;
  first.study.setPrompt(changed);
  expect(state(await prepared()).prompt).toBe(changed);
  const other = open();
  await other.chooseBook(LOCAL_BOOK);
  other.setRole('雨水');
  await other.runEvidence();
  other.genPrompt();
  expect(state(other).prompt).not.toContain('只写她说过的话');
});

test('a result fills the box, and its file goes once the study is saved', async () => {
  desk.files[PATH] = '上一次的结果';
  const session = await prepared();
  await session.study.handToAgent();
  expect(handed[0]).toContain(`\`${PATH}\``);
  await session.study.probe('done');
  expect(state(session).pasted).toBe('');
  desk.files[PATH] = '{"pending": true}';
  await session.study.probe('done');
  expect(state(session).wait).not.toBeNull();
  desk.files[PATH] = RESULT;
  await session.study.probe('poll');
  expect(state(session)).toMatchObject({ pasted: RESULT, wait: null, error: '' });
  await session.save('own');
  expect(desk.entries).toMatchObject([{ title: '《夜航》· 角色研究：林远', content: RESULT }]);
  expect(desk.files).toEqual({});
  expect(stored.size).toBe(0);
});

test('a book that is renamed meanwhile gets its result, and the study its new name', async () => {
  const session = await prepared();
  await session.study.handToAgent();
  session.study.rename({ ...LOCAL_BOOK, title: '夜航船' });
  desk.files[PATH] = RESULT;
  await session.study.probe('poll');
  await session.save('own');
  expect(desk.entries).toMatchObject([{ title: '《夜航船》· 角色研究：林远' }]);
  expect(desk.files).toEqual({});
});

test('what the author pasted meanwhile stays, and so does the result that nobody has read', async () => {
  const session = await prepared();
  await session.study.handToAgent();
  const own = JSON.stringify({ 一句话画像: '我自己写的' });
  session.study.parse(own);
  desk.files[PATH] = RESULT;
  await session.study.probe('done');
  expect(toasts.at(-1)).toMatch(/^hint .*没有覆盖/);
  await session.save('own');
  expect(desk.entries[0]!.content).toBe(own);
  expect(desk.files[PATH]).toBe(RESULT);
  await session.study.readResult();
  expect(state(session).pasted).toBe(RESULT);
  await session.save('own');
  expect(desk.files).toEqual({});
});

test('the next character starts without the result that was saved for the last one', async () => {
  const session = await prepared();
  session.study.parse(RESULT);
  await session.runEvidence();
  expect(state(session).pasted).toBe(RESULT);
  await session.save('own');
  session.setRole('雨水');
  await session.runEvidence();
  expect(state(session)).toMatchObject({ pasted: '', result: null });
});

test('a study that is saved late leaves the wait for the next book alone', async () => {
  const session = await prepared();
  session.study.parse(RESULT);
  let release = () => {};
  const held = new Promise<void>((done) => {
    release = done;
  });
  desk.before = (channel) => (channel === 'knowledge:entry-create' ? held : undefined);
  const saved = session.save('own');
  await session.chooseBook({ ...LOCAL_BOOK, id: 'other', title: '别的书' });
  await session.runEvidence();
  session.genPrompt();
  await session.study.handToAgent();
  release();
  await saved;
  expect(desk.entries).toMatchObject([{ title: '《夜航》· 角色研究：林远' }]);
  expect(state(session).wait?.path).toContain('别的书');
  expect(stored.size).toBe(1);
});

test('text that is no result waits for the end of the turn, then stands in the box with its error', async () => {
  const session = await prepared();
  await session.study.handToAgent();
  desk.files[PATH] = '{"研究对象": ';
  desk.working = true;
  await session.study.probe('poll');
  expect(state(session)).toMatchObject({ pasted: '', wait: { path: PATH } });
  desk.working = false;
  await session.study.probe('done');
  expect(state(session)).toMatchObject({ pasted: '{"研究对象":', result: null });
  expect(state(session).error).not.toBe('');
  await session.study.askToRewrite();
  expect(handed.at(-1)).toContain(`\`${PATH}\` 的结果读不出来`);
  desk.files[PATH] = RESULT;
  await session.study.probe('done');
  expect(state(session)).toMatchObject({ pasted: RESULT, error: '', wait: null });
});

test('nothing is handed over while the old result cannot be told from a new one', async () => {
  const session = await prepared();
  desk.before = (channel) => {
    if (channel === 'file:read') throw Object.assign(new Error('断开'), { code: 'HOST_OFFLINE' });
  };
  await session.study.handToAgent();
  expect(handed).toEqual([]);
  expect(state(session).wait).toBeNull();
  expect(toasts.at(-1)).toMatch(/^failed /);
});

test('a result that came while the window was closed, the lid shut over night, is taken up', async () => {
  const first = await prepared();
  await first.study.handToAgent();
  first.study.close();
  now += 9 * HOUR;
  desk.files[PATH] = RESULT;
  const second = await prepared();
  await second.study.probe('poll');
  expect(state(second).pasted).toBe(RESULT);
});

test('another book is loaded only after the author agreed, and only the last choice counts', async () => {
  const session = await prepared();
  const other: ShelfEntry = { ...LOCAL_BOOK, id: 'other', title: '别的书' };
  answer = false;
  await session.chooseBook(other);
  expect(state(session).entry).toBe(LOCAL_BOOK);
  answer = true;
  let release = () => {};
  const held = new Promise<void>((done) => {
    release = done;
  });
  desk.before = () => held;
  const slow = session.chooseBook(other);
  await Promise.resolve();
  desk.before = () => undefined;
  await session.chooseBook({ ...LOCAL_BOOK, id: 'third', title: '第三本' });
  const { book } = state(session);
  desk.bookText = '来迟了。';
  release();
  await slow;
  expect(state(session)).toMatchObject({ entry: { id: 'third' }, book, progress: '' });
});
