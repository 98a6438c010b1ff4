import { useCallback } from 'react';
import { useApp } from '../state/app-store';
import type { SettleTarget } from '../state/app-store-tabs';
import { type BookScope, useBookScope } from './book-scope';
import { useWriteWorkspace } from './book-state';

/** Opens another page for the book of this one: a route alone would show whichever book's tab stands first. */
export function useBookNav(): { go(route: string, mode?: string): void } {
  const isBound = useBookScope() !== null;
  const { workspaceId } = useWriteWorkspace();
  const go = useCallback(
    (route: string, mode?: string) => {
      const { tabs, openMode, openTab } = useApp.getState();
      // A tab without a book follows the written one: it shows this book already, and keeps its page.
      const follows = !isBound && tabs.some(({ key }) => key === route);
      const bookId = follows ? null : workspaceId;
      if (mode) openMode(route, mode, bookId);
      else openTab(route, { bookId });
    },
    [isBound, workspaceId],
  );
  return { go };
}

interface SettleScreen {
  readonly activeTab: string;
  readonly scope: BookScope | null;
  readonly workspaceId: string | null;
  readonly target: SettleTarget | null;
}

/** Whether a chapter to settle is meant for this screen: its book, in the tab that is in front. */
export function canTakeSettleTarget({ activeTab, scope, workspaceId, target }: SettleScreen): boolean {
  if (!workspaceId || target?.workspaceId !== workspaceId) return false;
  return activeTab === (scope?.tabKey ?? 'settle');
}
