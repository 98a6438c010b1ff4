/** One open tab of the main window. */
export interface AppTab {
  readonly key: string;
  readonly route: string;
  readonly closable: boolean;
  readonly bookId?: string;
}

/** What the tab bar and the content area show. */
export interface TabState {
  readonly route: string;
  readonly tabs: readonly AppTab[];
  readonly activeTab: string;
}

const HOME: AppTab = { key: 'dashboard', route: 'dashboard', closable: false };

/** The tab list of a window that was just opened or signed out. */
export const homeTabs = (): readonly AppTab[] => [HOME];

let tabRoutes: readonly string[] = ['dashboard'];
let pinnableRoutes: ReadonlySet<string> = new Set();

/** Names the routes that open as tabs; an empty list is ignored. */
export function setTabRoutes(routes: readonly string[]) {
  if (routes.length > 0) tabRoutes = [...routes];
}

/** Names the routes whose tabs belong to one book. */
export function setPinnableRoutes(routes: readonly string[]) {
  pinnableRoutes = new Set(routes);
}

export const isPinnable = (route: string) => pinnableRoutes.has(route);

/** The book that a tab of this route would belong to, if any. */
export const bookFor = (route: string, bookId?: string | null) =>
  bookId && isPinnable(route) ? bookId : undefined;

const keyOf = (route: string, bookId?: string) => (bookId ? `${route}@${bookId}` : route);

const newTab = (route: string, bookId?: string): AppTab => ({
  key: keyOf(route, bookId),
  route,
  closable: route !== HOME.route,
  ...(bookId ? { bookId } : {}),
});

const show = (tabs: readonly AppTab[], tab: AppTab): TabState => ({
  tabs,
  activeTab: tab.key,
  route: tab.route,
});

const append = (tabs: readonly AppTab[], tab: AppTab) => show([...tabs, tab], tab);

/** Opens a route, or brings forward the tab that shows it already. */
export function openTab(state: TabState, route: string, wantedBook?: string | null): TabState {
  if (!tabRoutes.includes(route)) return { ...state, route };
  const bookId = bookFor(route, wantedBook);
  const same = state.tabs.find((tab) => tab.key === keyOf(route, bookId));
  if (same) return show(state.tabs, same);
  const first = state.tabs.find((tab) => tab.route === route);
  if (first && !bookId) return show(state.tabs, first);
  if (first && !first.bookId) {
    const bound = newTab(route, bookId);
    return show(replace(state.tabs, first, bound), bound);
  }
  return append(state.tabs, newTab(route, bookId));
}

const replace = (tabs: readonly AppTab[], from: AppTab, to: AppTab) =>
  tabs.map((tab) => (tab === from ? to : tab));

/** Opens a tab that follows the current writing book, beside tabs that are all bound to a book. */
export function openUnboundTab(state: TabState, route: string): TabState | null {
  const open = state.tabs.filter((tab) => tab.route === route);
  const allBound = open.length > 0 && open.every((tab) => tab.bookId);
  return isPinnable(route) && allBound ? append(state.tabs, newTab(route)) : null;
}

/** Gives a tab another book; a tab that shows this book already takes its place. */
export function setTabBook(state: TabState, key: string, bookId: string): TabState {
  const tab = state.tabs.find((each) => each.key === key);
  if (!tab || !bookFor(tab.route, bookId)) return state;
  const next = newTab(tab.route, bookId);
  if (next.key === key) return state;
  const twin = state.tabs.find((each) => each.key === next.key);
  if (twin) {
    const others = state.tabs.filter((each) => each !== tab);
    return show(others, twin);
  }
  return {
    ...state,
    tabs: replace(state.tabs, tab, next),
    activeTab: state.activeTab === key ? next.key : state.activeTab,
  };
}

export function activateTab(state: TabState, key: string): TabState {
  const tab = state.tabs.find((each) => each.key === key);
  return tab ? show(state.tabs, tab) : state;
}

/** Closes tabs; when the active one goes, the tab left of the first closed one takes over. */
export function closeTabs(state: TabState, keys: readonly string[]): TabState {
  const gone = state.tabs.filter((tab) => tab.closable && keys.includes(tab.key));
  if (gone.length === 0) return state;
  const tabs = state.tabs.filter((tab) => !gone.includes(tab));
  if (tabs.some((tab) => tab.key === state.activeTab)) return { ...state, tabs };
  const left = state.tabs[state.tabs.indexOf(gone[0]!) - 1];
  return show(tabs, left ?? HOME);
}
