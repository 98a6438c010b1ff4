import type { StateCreator } from 'zustand';
import type { AppState } from './app-store';
import {
  activateTab,
  bookFor,
  closeTabs,
  homeTabs,
  openTab,
  openUnboundTab,
  setTabBook,
  type TabState,
} from './tabs';

/** A mode for the next page of a route; the page that it names takes it once. */
export interface RouteHint {
  readonly route: string;
  readonly mode: string;
  readonly bookId?: string;
}

interface KnowledgeTarget {
  readonly workspaceId: string;
  readonly entryId?: string;
}

/** A topic for the novel plan wizard: a title of at most 40 characters and a hint of at most 600. */
export interface WizardSeed {
  readonly title: string;
  readonly hint: string;
}

export interface SettleTarget {
  readonly workspaceId: string;
  /** The path of the chapter's draft. */
  readonly path: string;
  readonly chapter: number;
  /** Read the pending result first. */
  readonly readPending?: boolean;
}

export interface TabSlice extends TabState {
  routeHint: RouteHint | null;
  knowledgeTarget: KnowledgeTarget | null;
  wizardSeed: WizardSeed | null;
  settleTarget: SettleTarget | null;
  /** The editor holds unsaved changes. */
  editorDirty: boolean;
  /** Forgets them; null while no file is open in the editor. */
  discardChanges: (() => Promise<void>) | null;

  openTab(route: string, options?: { readonly bookId?: string | null }): void;
  setTabBook(tabKey: string, bookId: string): void;
  setActiveTab(tabKey: string): void;
  closeTab(tabKey: string): void;
  closeMany(tabKeys: readonly string[]): void;
  setRoute(route: string): void;
  openMode(route: string, mode: string, bookId?: string | null): void;
  takeRouteHint(route: string, bookId?: string | null): string | null;
  openKnowledgeFor(workspaceId: string, entryId?: string): void;
  clearKnowledgeTarget(): void;
  setWizardSeed(seed: WizardSeed | null): void;
  openSettleFor(target: SettleTarget): void;
  clearSettleTarget(): void;
  /** Whether the editor may be left: asks the user while it holds unsaved changes. */
  confirmLeaveEditor(): boolean;
}

export const tabSlice: StateCreator<AppState, [], [], TabSlice> = (set, get) => {
  /** Every way out of the editor asks first: its page goes away with the route. */
  function go(next: TabState) {
    if (get().route === 'editor' && next.route !== 'editor' && !get().confirmLeaveEditor()) return;
    set({ tabs: next.tabs, activeTab: next.activeTab, route: next.route });
  }

  return {
    route: 'dashboard',
    tabs: homeTabs(),
    activeTab: 'dashboard',
    routeHint: null,
    knowledgeTarget: null,
    wizardSeed: null,
    settleTarget: null,
    editorDirty: false,
    discardChanges: null,

    openTab: (route, options) => go(openTab(get(), route, options?.bookId)),
    setTabBook: (tabKey, bookId) => go(setTabBook(get(), tabKey, bookId)),
    setActiveTab: (tabKey) => go(activateTab(get(), tabKey)),
    closeTab: (tabKey) => go(closeTabs(get(), [tabKey])),
    closeMany: (tabKeys) => go(closeTabs(get(), tabKeys)),
    setRoute: (route) => go(openTab(get(), route)),

    openMode(route, mode, wantedBook) {
      const bookId = bookFor(route, wantedBook);
      set({ routeHint: { route, mode, ...(bookId ? { bookId } : {}) } });
      go((bookId ? null : openUnboundTab(get(), route)) ?? openTab(get(), route, bookId));
    },

    takeRouteHint(route, bookId) {
      const hint = get().routeHint;
      if (hint?.route !== route || (hint.bookId ?? null) !== (bookId ?? null)) return null;
      set({ routeHint: null });
      return hint.mode;
    },

    openKnowledgeFor(workspaceId, entryId) {
      set({ knowledgeTarget: { workspaceId, ...(entryId ? { entryId } : {}) } });
      get().setRoute('knowledge');
    },
    clearKnowledgeTarget: () => set({ knowledgeTarget: null }),

    setWizardSeed: (wizardSeed) => set({ wizardSeed }),

    openSettleFor(settleTarget) {
      set({ settleTarget });
      get().openMode('settle', 'single', settleTarget.workspaceId);
    },
    clearSettleTarget: () => set({ settleTarget: null }),

    confirmLeaveEditor() {
      if (!get().editorDirty) return true;
      if (!window.confirm('当前文件有未保存的修改，离开后将丢失。确定离开吗？')) return false;
      void get().discardChanges?.();
      set({ editorDirty: false });
      return true;
    },
  };
};
