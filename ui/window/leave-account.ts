import { toast, useApp } from '../state/app-store';
import { writeUnsaved } from '../state/unsaved';
import { HOLDS_ONE_FILE, IS_AGENT_LIVE_WINDOW } from '../state/window-kind';

const LAST_WORD = 'nimbra.lastWord';

/**
 * Ends a sign-in in this window. The page begins anew: nothing that it remembered of the account is there for the next
 * one. The window of a file keeps its text.
 */
export async function leaveAccount(word?: string): Promise<void> {
  const { authenticated, resetSession } = useApp.getState();
  resetSession();
  if (word) toast('err', word);
  if (HOLDS_ONE_FILE || !authenticated) return;
  if (IS_AGENT_LIVE_WINDOW) return window.close();
  if (word) sessionStorage.setItem(LAST_WORD, word);
  // A form that is filled in at once would be gone with this page.
  useApp.setState({ booted: false });
  await writeUnsaved();
  const isKept = ({ defaultPrevented }: Event) => useApp.setState({ booted: defaultPrevented });
  window.addEventListener('beforeunload', isKept, { once: true });
  location.reload();
}

/** Says what the page before this one could not say to the end. */
export function sayLastWord(): void {
  const word = sessionStorage.getItem(LAST_WORD);
  sessionStorage.removeItem(LAST_WORD);
  if (word) toast('err', word);
}
