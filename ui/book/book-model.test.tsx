// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { forgetRemembered } from '../state/offline-memory';
import { type BookModel, rememberSaved, useBookModel } from './book-model';
import { canTakeSettleTarget } from './book-nav';

let root: Root;
let model: BookModel;
/** Requests for a tree that wait for the test's answer. */
let asked: { workspaceId: string; answer: (tree: unknown) => void; fail: (error: unknown) => void }[];

function Holder({ id, dir }: { id: string | null; dir?: string }) {
  model = useBookModel(id, { manuscriptDir: dir });
  return null;
}
const show = (id: string | null, dir?: string) => act(async () => root.render(<Holder id={id} dir={dir} />));
const settle = (change: () => void) => act(async () => change());
const tree = (...paths: string[]) =>
  paths.map((path) => ({ id: path, type: 'file', path, name: path.slice(path.lastIndexOf('/') + 1) }));

beforeEach(() => {
  asked = [];
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  vi.stubGlobal('nimbra', {
    invoke: (_: string, { workspaceId }: { workspaceId: string }) =>
      new Promise((answer, fail) => asked.push({ workspaceId, answer, fail })),
  });
  root = createRoot(document.createElement('div'));
});
afterEach(() => {
  act(() => root.unmount());
  vi.unstubAllGlobals();
});

test('a book that cannot be read anew keeps its chapters, and another book never shows them', async () => {
  await show('A');
  expect(model).toMatchObject({ loading: true, chapters: [] });
  await settle(() => asked[0]!.answer(tree('正文/第1章.md', '正文/第2章.md')));
  expect(model).toMatchObject({ loading: false, currentChapter: 2, manuscriptRoot: '正文' });

  await settle(() => model.refresh());
  await settle(() => asked[1]!.fail({}));
  expect(model).toMatchObject({ loading: false, error: '读取文件树失败', currentChapter: 2 });

  await show('B');
  expect(model).toMatchObject({ loading: true, error: null, currentChapter: 0 });
  await show(null);
  expect(model.loading).toBe(false);
});

test('without the service a book is as it was last seen, until its writer signs out', async () => {
  await show('A');
  await settle(() => asked[0]!.answer(tree('正文/第1章.md', '章节结算/第001章-摘要.md')));
  await show('B');
  await show('A');
  const known = { error: null, offline: true, currentChapter: 1, settled: new Set([1]) };
  await settle(() => asked[2]!.fail({ code: 'NETWORK', message: '断网' }));
  expect(model).toMatchObject(known);
  await settle(() => model.refresh());
  await settle(() => asked[3]!.fail({ code: 'HTTP_502', message: '维护中', status: 502 }));
  expect(model).toMatchObject(known);
  await settle(() => model.refresh());
  await settle(() => asked[4]!.answer(tree('正文/第1章.md', '正文/第2章.md')));
  expect(model).toMatchObject({ currentChapter: 2 });
  expect(model.offline).toBeUndefined();

  forgetRemembered();
  await show('B');
  await show('A');
  await settle(() => asked[6]!.fail({ code: 'NETWORK', message: '断网' }));
  expect(model).toMatchObject({ error: '断网', chapters: [] });
});

test('a service that does not answer keeps no chapter from its writer', async () => {
  await show('A');
  await settle(() => asked[0]!.answer(tree('正文/第1章.md')));
  vi.useFakeTimers();
  await show('B');
  await show('A');
  await act(() => vi.advanceTimersByTimeAsync(5_000));
  vi.useRealTimers();
  expect(model).toMatchObject({ loading: false, offline: true, currentChapter: 1 });
  await settle(() => asked[2]!.answer(tree('正文/第1章.md', '正文/第2章.md')));
  expect(model).toMatchObject({ currentChapter: 2 });
  expect(model.offline).toBeUndefined();
});

test('what is written without the service belongs to the book at once', async () => {
  await show('A');
  await settle(() => asked[0]!.answer(tree('正文/第1章.md', '章节结算/第001章-摘要.md')));
  rememberSaved('A', '正文/第002章_船上.md', '船离了岸。');
  rememberSaved('A', '正文/第1章.md', '改过。');
  await settle(() => model.refresh());
  await settle(() => asked[1]!.fail({ code: 'NETWORK', message: '断网' }));
  expect(model).toMatchObject({
    offline: true,
    currentChapter: 2,
    manuscriptRoot: '正文',
    settled: new Set(),
    chapters: [{ id: '正文/第1章.md' }, { id: '', ch: 2, dir: '正文', size: 15 }],
  });
});

test('only the latest answer counts', async () => {
  await show('A');
  await show('A', '');
  await settle(() => asked[1]!.answer(tree('第9章.md')));
  await settle(() => asked[0]!.answer(tree('第1章.md')));
  expect(model.currentChapter).toBe(9);
});

const target = { workspaceId: 'A', path: '正文/第1章.md', chapter: 1 };

test.each([
  ['the settle page in front', 'settle', null, 'A', true],
  ['another page in front', 'chapter', null, 'A', false],
  ['the book’s own tab', 'settle@A', { tabKey: 'settle@A', bookId: 'A' }, 'A', true],
  ['the settle page of another book', 'settle', null, 'B', false],
  ['no book', 'settle', null, null, false],
])('a chapter to settle and %s', (_, activeTab, scope, workspaceId, takes) => {
  expect(canTakeSettleTarget({ activeTab, scope, workspaceId, target })).toBe(takes);
});
