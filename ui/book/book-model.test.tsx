// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { chapterSummaryPath } from '../../common/chapter-review';
import { type BookModel, useBookModel } from './book-model';
import { canTakeSettleTarget } from './book-nav';
import { treeOf } from './testing';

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
const tree = (...paths: string[]) => treeOf(Object.fromEntries(paths.map((path) => [path, '雨'])));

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
  vi.useRealTimers();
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

test('a book that cannot be read is read again without a word, until it can', async () => {
  vi.useFakeTimers();
  await show('A');
  await settle(() => asked[0]!.answer(tree('正文/第1章.md')));
  await settle(() => model.refresh());
  for (const at of [1, 2]) {
    await settle(() => asked[at]!.fail({}));
    expect(model.error).toBe('读取文件树失败');
    await settle(() => vi.advanceTimersByTime(60_000));
    expect([asked.length, model.loading]).toEqual([at + 2, false]);
  }
  await settle(() => asked[3]!.answer(tree('正文/第1章.md', '正文/第2章.md')));
  await settle(() => vi.advanceTimersByTime(60_000));
  expect(model).toMatchObject({ error: null, currentChapter: 2 });
  expect(asked).toHaveLength(4);
});

test('only the latest answer counts', async () => {
  await show('A');
  await show('A', '');
  await settle(() => asked[1]!.answer(tree('第9章.md')));
  await settle(() => asked[0]!.answer(tree('第1章.md')));
  expect(model.currentChapter).toBe(9);
});

test('a chapter that was deleted is not settled, though its summary is still there', async () => {
  await show('A');
  const summaries = [1, 2].map(chapterSummaryPath);
  await settle(() => asked[0]!.answer(tree('正文/第1章.md', '正文/第3章.md', ...summaries)));
  expect([...model.settled]).toEqual([1]);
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
