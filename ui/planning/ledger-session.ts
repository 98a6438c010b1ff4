/** Reads and changes the ledger of one book. It draws nothing. */

import { createStore } from 'zustand/vanilla';
import type { HookDto } from '../../common/records/hooks';
import { loadBookProfile } from '../book/book-profile';
import { invalidateBookStats } from '../book/book-stats';
import { deriveManuscript } from '../book/manuscript';
import { readTree } from '../book/tree';
import type { AppState } from '../state/app-store';
import { latest } from '../state/latest';
import type { Invoke } from '../state/request';
import { type HookLists, splitHookList } from './hook-ledger';

export interface LedgerState extends HookLists {
  readonly loading: boolean;
  /** Nothing could be read so far. */
  readonly unread: boolean;
  /** A change and the reading after it are under way. */
  readonly busy: boolean;
  /** Where the book stands, from its files or its author; 0: not known. */
  readonly currentChapter: number;
  /** What the files say; null until they were asked. */
  readonly inferred: number | null;
}

interface LedgerDeps {
  readonly invoke: Invoke;
  readonly workspaceId: string;
  readonly app: () => Pick<AppState, 'showToast' | 'handleError'>;
}

export type LedgerSession = ReturnType<typeof createLedgerSession>;

export function createLedgerSession({ invoke, workspaceId, app }: LedgerDeps) {
  const store = createStore<LedgerState>(() => ({
    ledger: [],
    planned: [],
    loading: true,
    unread: false,
    busy: false,
    currentChapter: 0,
    inferred: null,
  }));
  const { getState: state, setState: set } = store;
  const ask = latest();

  async function load(): Promise<void> {
    const isCurrent = ask();
    try {
      const { items } = await invoke('hooks:list', { workspaceId });
      if (isCurrent()) set({ ...splitHookList(items), unread: false });
    } catch (error) {
      if (!isCurrent()) return;
      set({ unread: state().loading || state().unread });
      app().handleError(error);
    } finally {
      if (isCurrent()) set({ loading: false });
    }
  }

  /** What the author typed is never overwritten. */
  async function infer(): Promise<void> {
    const chapter = await readTree(invoke, workspaceId).then(
      (tree) => deriveManuscript(tree, loadBookProfile(workspaceId).manuscriptDir).currentChapter,
      () => 0,
    );
    set({ inferred: chapter, currentChapter: state().currentChapter || chapter });
  }

  /** One change at a time; answers whether it was made. */
  async function act(change: () => Promise<unknown>, done: string): Promise<boolean> {
    if (state().busy) return false;
    set({ busy: true });
    try {
      await change();
      app().showToast('ok', done);
      invalidateBookStats(workspaceId);
      await load();
      return true;
    } catch (error) {
      app().handleError(error);
      return false;
    } finally {
      set({ busy: false });
    }
  }

  return {
    store,
    load,
    infer,
    act,
    setCurrentChapter: (chapter: number | null) => set({ currentChapter: chapter ?? 0 }),
    reopen: ({ id }: HookDto) => act(() => invoke('hooks:reopen', { id }), '已重新打开'),
  };
}
