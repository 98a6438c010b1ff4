import { useCallback } from 'react';
import { useApp } from '../shell/app-store';
import type { SettleTarget } from '../shell/app-store-tabs';
import { type BookScope, useBookScope } from '../shell/book-scope';
import { isPinnable } from '../shell/tabs';

/** Opens another page from here: inside a book's tab it is that book's page. */
export function useBookNav(): { go(route: string, mode?: string): void } {
  const bookId = useBookScope()?.bookId;
  const go = useCallback(
    (route: string, mode?: string) => {
      const { openMode, openTab, setRoute } = useApp.getState();
      const book = bookId && isPinnable(route) ? bookId : undefined;
      if (mode) openMode(route, mode, book);
      else if (book) openTab(route, { bookId: book });
      else setRoute(route);
    },
    [bookId],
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
