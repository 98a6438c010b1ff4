// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { useApp } from '../state/app-store';
import { setPinnableRoutes, setTabRoutes } from '../state/tabs';
import { BLANK_STATS } from './blank-stats';
import { getWriteWorkspaceId, loadBookProfile, saveBookProfile, setWriteWorkspaceId } from './book-profile';
import { BookScopeContext } from './book-scope';
import { type Books, resolveWriteWorkspace, useBookStats, useBooks, useShelfStats } from './book-state';
import type { BookStats } from './book-stats';

/** Loads of statistics that wait for the test's answer. */
const loads: { id: string; answer: (stats: BookStats) => void; fail: (error: Error) => void }[] = [];
vi.mock('./load-book-stats', () => ({
  loadBookStats: (id: string) =>
    new Promise((answer, fail) =>
      loads.push({ id, answer: (read) => answer({ ...read, workspaceId: id }), fail }),
    ),
}));

const stats = (chapters: number): BookStats => ({
  ...BLANK_STATS,
  workspaceId: '',
  loadedAt: Date.now(),
  chapters,
});

interface HolderProps<Arg, Answer> {
  useIt: (arg: Arg) => Answer;
  arg: Arg;
  into?: { now?: Answer };
}

/** Holds what a hook answered last. */
function Holder<Arg, Answer>({ useIt, arg, into = {} }: HolderProps<Arg, Answer>) {
  into.now = useIt(arg);
  return null;
}

let root: Root;
const draw = (element: React.ReactNode) => act(async () => root.render(element));
/** Waits until so many loads have begun: the loader's module comes late. */
const begun = (count: number) =>
  act(() => vi.waitFor(() => expect(loads.length).toBeGreaterThanOrEqual(count)));
const settle = (load: () => void) => act(async () => load());

beforeEach(() => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  localStorage.clear();
  loads.length = 0;
  root = createRoot(document.createElement('div'));
});
afterEach(() => {
  act(() => root.unmount());
  vi.unstubAllGlobals();
});

const workspaces = [{ id: 'A' }, { id: 'B' }];

test.each([
  { what: 'the tab’s book', from: { scopeBookId: 'B', boundId: 'A' }, to: 'B', isBound: true },
  {
    what: 'no book, when the tab’s is gone',
    from: { scopeBookId: 'X', boundId: 'A' },
    to: null,
    isBound: false,
  },
  { what: 'the chosen book', from: { boundId: 'B', shelfFirstId: 'A' }, to: 'B', isBound: true },
  { what: 'the shelf’s first', from: { boundId: 'X', shelfFirstId: 'A' }, to: 'A', isBound: false },
  { what: 'the current workspace', from: { currentId: 'B' }, to: 'B', isBound: false },
  { what: 'nothing', from: {}, to: null, isBound: false },
])('a screen works on $what', ({ from, to, isBound }) => {
  expect(resolveWriteWorkspace({ workspaces, ...from })).toEqual({ workspaceId: to, isBound });
});

test('a short story that is open in the file browser is no book to write', async () => {
  useApp.setState({ workspaces: [{ id: 'S', name: '雨夜' }] as never, currentWorkspaceId: 'S' });
  const books: { now?: Books } = {};
  await draw(<Holder useIt={useBooks} arg={undefined} into={books} />);
  expect(books.now!.workspaceId).toBe('S');
  await act(async () => saveBookProfile('S', { isBook: false, short: '{}' }));
  expect(books.now).toMatchObject({ workspaceId: null, workspace: null });
  await act(async () => saveBookProfile('S', { isBook: true }));
  expect(books.now!.workspaceId).toBe('S');
});

test('while the list is short, no other book takes the place of the chosen one', async () => {
  useApp.setState({
    workspaces: [{ id: 'A', name: '甲' }] as never,
    workspacesMissing: true,
    currentWorkspaceId: 'A',
  });
  setWriteWorkspaceId('B');
  const books: { now?: Books } = {};
  await draw(<Holder useIt={useBooks} arg={undefined} into={books} />);
  expect(books.now!.workspaceId).toBeNull();
  await act(async () => books.now!.switchTo('A'));
  expect(books.now!.workspaceId).toBe('A');
  await act(async () => {
    setWriteWorkspaceId('B');
    useApp.setState({ workspacesMissing: false });
  });
  expect(books.now!.workspaceId).toBe('A');
});

test.each([
  { what: 'the chosen book', chosen: 'C', first: 'C' },
  { what: 'the shelf’s first, when another account has chosen', chosen: 'X', first: 'B' },
])('the file browser begins with $what', async ({ chosen, first }) => {
  const listed = [{ id: 'A' }, { id: 'B' }, { id: 'C' }];
  vi.stubGlobal('nimbra', {
    on: () => () => {},
    invoke: async (channel: string) => (channel === 'workspace:list' ? listed : []),
  });
  useApp.setState({ workspaces: [], currentWorkspaceId: null });
  for (const id of ['B', 'C']) saveBookProfile(id, { isBook: true });
  setWriteWorkspaceId(chosen);
  await useApp.getState().refreshWorkspaces();
  expect(useApp.getState().currentWorkspaceId).toBe(first);
});

test('a book that shows on the shelf stays there, and one taken off gives up being written', async () => {
  useApp.setState({
    workspaces: [
      { id: 'A', name: '甲' },
      { id: 'B', name: '乙' },
    ] as never,
  });
  setWriteWorkspaceId('B');
  const books: { now?: Books } = {};
  await draw(<Holder useIt={useBooks} arg={undefined} into={books} />);
  expect(books.now!.books.map(({ id }) => id)).toEqual(['B']);
  expect(loadBookProfile('B')).toEqual({ isBook: true });

  await act(async () => books.now!.removeFromShelf('A'));
  expect(getWriteWorkspaceId()).toBe('B');
  await act(async () => books.now!.removeFromShelf('B'));
  expect(getWriteWorkspaceId()).toBeNull();
  expect(books.now!.books).toEqual([]);
});

test('a book that is chosen or added comes in front of another one’s page, and in the top bar', async () => {
  setTabRoutes(['dashboard', 'chapter']);
  setPinnableRoutes(['chapter']);
  const tabs = [{ key: 'chapter@A', route: 'chapter', bookId: 'A', closable: true }];
  useApp.setState({ ...useApp.getInitialState(), tabs, activeTab: 'chapter@A', route: 'chapter' });
  const books: { now?: Books } = {};
  await draw(<Holder useIt={useBooks} arg={undefined} into={books} />);
  await act(async () => books.now!.switchTo('B'));
  expect(useApp.getState()).toMatchObject({ activeTab: 'chapter@B', currentWorkspaceId: 'B' });
  await act(async () => books.now!.addToShelf('C'));
  expect(useApp.getState()).toMatchObject({ activeTab: 'chapter@C', currentWorkspaceId: 'C' });
  // A page that follows the written book shows it already.
  await act(async () => useApp.getState().setRoute('dashboard'));
  await act(async () => books.now!.switchTo('A'));
  expect(useApp.getState().activeTab).toBe('dashboard');
});

test('in the tab of a book, choosing another one moves the tab and nothing else', async () => {
  const setTabBook = vi.fn();
  useApp.setState({ workspaces: [{ id: 'A', name: '甲' }] as never, setTabBook });
  setWriteWorkspaceId('A');
  const books: { now?: Books } = {};
  await draw(
    <BookScopeContext value={{ tabKey: 'chapter@A', bookId: 'A' }}>
      <Holder useIt={useBooks} arg={undefined} into={books} />
    </BookScopeContext>,
  );
  books.now!.switchTo('B');
  expect(setTabBook).toHaveBeenCalledWith('chapter@A', 'B');
  expect(getWriteWorkspaceId()).toBe('A');
});

test('statistics keep what was read, and another manuscript folder reads them anew', async () => {
  const book: { now?: ReturnType<typeof useBookStats> } = {};
  await draw(<Holder useIt={useBookStats} arg="S1" into={book} />);
  await begun(1);
  await settle(() => loads[0]!.answer(stats(12)));
  expect(book.now).toMatchObject({ stats: { chapters: 12 }, loading: false, readFailed: false });

  await act(async () => saveBookProfile('S1', { manuscriptDir: '正文' }));
  await begun(2);
  await settle(() => loads[1]!.fail(new Error('读不到')));
  expect(book.now).toMatchObject({ stats: { chapters: 12 }, loading: false, readFailed: true });
  expect(loads).toHaveLength(2);
});

test('the figures of one book are never drawn as those of the next', async () => {
  const drawn: (string | undefined)[] = [];
  const into = {
    set now({ stats: read }: ReturnType<typeof useBookStats>) {
      drawn.push(read?.workspaceId);
    },
  };
  await draw(<Holder useIt={useBookStats} arg="N1" into={into} />);
  await begun(1);
  await settle(() => loads[0]!.answer(stats(12)));
  expect(drawn.splice(0)).toContain('N1');
  await draw(<Holder useIt={useBookStats} arg="N2" into={into} />);
  expect(drawn).not.toContain('N1');
});

test('a new shelf ends the loading of the old one before its next book', async () => {
  const shelf = (...ids: string[]) => (
    <Holder useIt={useShelfStats} arg={ids.map((id) => ({ id, filesLocal: true }))} />
  );
  await draw(shelf('L1', 'L2', 'L3'));
  await begun(1);
  await settle(() => loads[0]!.answer(stats(1)));
  await begun(2);
  expect(loads.map(({ id }) => id)).toEqual(['L1', 'L2']);
  await draw(shelf('L4'));
  await settle(() => loads[1]!.answer(stats(2)));
  await begun(3);
  expect(loads.map(({ id }) => id)).toEqual(['L1', 'L2', 'L4']);
});
