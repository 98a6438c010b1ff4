import { beforeEach, expect, test } from 'vitest';
import {
  activateTab,
  closeTabs,
  homeTabs,
  openTab,
  openUnboundTab,
  setPinnableRoutes,
  setTabBook,
  setTabRoutes,
  type TabState,
} from './tabs';

beforeEach(() => {
  setTabRoutes(['dashboard', 'chapter', 'settle', 'workspaces', 'write']);
  setPinnableRoutes(['chapter', 'settle']);
});

/** A window with these tabs open, the last one active unless another is named. */
const open = (keys: string[], active = keys.at(-1)!): TabState => ({
  tabs: keys.map((key) => {
    const [route = '', bookId] = key.split('@');
    return { key, route, closable: route !== 'dashboard', ...(bookId ? { bookId } : {}) };
  }),
  activeTab: active,
  route: active.split('@')[0]!,
});

const keysOf = (state: TabState) => state.tabs.map(({ key }) => key);

test.each([
  {
    what: 'a bound tab stands in for its page',
    tabs: ['dashboard', 'chapter@B1'],
    route: 'chapter',
    to: ['dashboard', 'chapter@B1'],
    active: 'chapter@B1',
  },
  {
    what: 'another book gets a tab of its own',
    tabs: ['dashboard', 'chapter@B1'],
    route: 'chapter',
    book: 'B2',
    to: ['dashboard', 'chapter@B1', 'chapter@B2'],
    active: 'chapter@B2',
  },
  {
    what: 'a tab without a book takes the book, in its place',
    tabs: ['dashboard', 'chapter', 'write'],
    route: 'chapter',
    book: 'B2',
    to: ['dashboard', 'chapter@B2', 'write'],
    active: 'chapter@B2',
  },
  {
    what: 'a page of all books ignores the book',
    tabs: ['dashboard'],
    route: 'workspaces',
    book: 'B1',
    to: ['dashboard', 'workspaces'],
    active: 'workspaces',
  },
  {
    what: 'a page outside the table is no tab',
    tabs: ['dashboard', 'write'],
    route: 'editor',
    to: ['dashboard', 'write'],
    active: 'write',
  },
])('openTab: $what', ({ tabs, route, book, to, active }) => {
  const state = openTab(open(tabs), route, book);
  expect(keysOf(state)).toEqual(to);
  expect(state.activeTab).toBe(active);
  expect(state.route).toBe(route);
});

test('coming back from the editor to the tab under it shows that tab', () => {
  const inEditor = openTab(open(['dashboard', 'write']), 'editor');
  expect(openTab(inEditor, 'write').route).toBe('write');
  expect(activateTab(inEditor, 'write').route).toBe('write');
});

test('a book that has its tab already takes over the re-bound one, also in the background', () => {
  const state = setTabBook(open(['dashboard', 'chapter@B1', 'chapter@B2', 'write']), 'chapter@B1', 'B2');
  expect(keysOf(state)).toEqual(['dashboard', 'chapter@B2', 'write']);
  expect(state.activeTab).toBe('chapter@B2');
});

test('a tab that is re-bound in the background stays there', () => {
  const state = setTabBook(open(['dashboard', 'chapter@B1', 'write']), 'chapter@B1', 'B3');
  expect(keysOf(state)).toEqual(['dashboard', 'chapter@B3', 'write']);
  expect(state.activeTab).toBe('write');
});

test.each([
  {
    what: 'the left neighbour takes over',
    close: ['write'],
    active: 'write',
    to: ['dashboard', 'chapter'],
    next: 'chapter',
  },
  {
    what: 'a hidden tab goes quietly',
    close: ['chapter'],
    active: 'write',
    to: ['dashboard', 'write'],
    next: 'write',
  },
  {
    what: 'the home tab stays',
    close: ['dashboard'],
    active: 'dashboard',
    to: ['dashboard', 'chapter', 'write'],
    next: 'dashboard',
  },
  {
    what: 'all go but the home tab',
    close: ['dashboard', 'chapter', 'write'],
    active: 'write',
    to: ['dashboard'],
    next: 'dashboard',
  },
])('closeTabs: $what', ({ close, active, to, next }) => {
  const state = closeTabs(open(['dashboard', 'chapter', 'write'], active), close);
  expect(keysOf(state)).toEqual(to);
  expect(state.activeTab).toBe(next);
});

test('beside bound tabs only, a mode opens a tab that follows the writing book', () => {
  expect(keysOf(openUnboundTab(open(['dashboard', 'chapter@B1']), 'chapter')!)).toEqual([
    'dashboard',
    'chapter@B1',
    'chapter',
  ]);
  expect(openUnboundTab(open(['dashboard', 'chapter@B1', 'chapter']), 'chapter')).toBeNull();
  expect(openUnboundTab({ ...open(['dashboard']), tabs: homeTabs() }, 'chapter')).toBeNull();
});
