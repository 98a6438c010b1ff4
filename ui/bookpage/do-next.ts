import type { BookStats } from '../book/book-stats';
import type { NextActionKey } from '../book/next-action';
import { useApp } from '../shell/app-store';

/** Where a step has a screen of its own; all others are done while writing the next chapter. */
const SCREENS: Partial<Record<NextActionKey, readonly [route: string, mode: string]>> = {
  plan: ['write', 'plan'],
  anchor: ['write', 'plan'],
  replan: ['write', 'plan'],
  hooks: ['write', 'hooks'],
  pending: ['settle', 'single'],
  settle: ['settle', 'single'],
  rebuild: ['settle', 'batch'],
};

/** Goes where the book's next step is done. */
export function doNext(key: NextActionKey, { workspaceId, pendingSettle }: BookStats): void {
  const { openMode, openSettleFor, openTab } = useApp.getState();
  const waiting = key === 'pending' && pendingSettle[0];
  const screen = SCREENS[key];
  if (waiting) openSettleFor({ workspaceId, ...waiting, readPending: true });
  else if (screen) openMode(...screen, workspaceId);
  else openTab('chapter', { bookId: workspaceId });
}
