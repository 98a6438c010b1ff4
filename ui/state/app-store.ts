import { create } from 'zustand';
import { type AgentSlice, agentSlice } from './app-store-agent';
import { type FileSlice, fileSlice } from './app-store-files';
import { type SessionSlice, sessionSlice } from './app-store-session';
import { type TabSlice, tabSlice } from './app-store-tabs';

export type AppState = SessionSlice & TabSlice & FileSlice & AgentSlice;

/** The state of this window; every window has its own, and nothing is shared between them. */
export const useApp = create<AppState>()((...store) => ({
  ...sessionSlice(...store),
  ...tabSlice(...store),
  ...fileSlice(...store),
  ...agentSlice(...store),
}));

/** Tells the author something in passing. */
export const toast: AppState['showToast'] = (...message) => useApp.getState().showToast(...message);

/** A list that could not be read stays as it was; it is read again once the service is back. */
export const refreshWorkspacesQuietly = (): Promise<void> =>
  useApp
    .getState()
    .refreshWorkspaces()
    .catch(() => {});
