import { create } from 'zustand';
import type { RunMode } from '../../common/records/writing-job';
import { useApp } from '../state/app-store';
import type { OneClickRun } from './run-model';

interface OneClick {
  /** By workspace. */
  readonly runs: Readonly<Record<string, OneClickRun>>;
  /** The book whose drawer is open. */
  readonly openFor: string | null;
  readonly openMode: RunMode;
  setRun(run: OneClickRun): void;
  removeRun(workspaceId: string): void;
  open(workspaceId: string, mode?: RunMode): void;
  close(): void;
}

/** The runs of all books, and the drawer that shows one. */
export const useOneClick = create<OneClick>()((set) => ({
  runs: {},
  openFor: null,
  openMode: 'oneclick',
  setRun: (run) => set(({ runs }) => ({ runs: { ...runs, [run.workspaceId]: run } })),
  removeRun: (workspaceId) => set(({ runs: { [workspaceId]: _, ...runs } }) => ({ runs })),
  open: (openFor, openMode = 'oneclick') => set({ openFor, openMode }),
  close: () => set({ openFor: null }),
}));

/** The open drawer would cover the page. */
export function leaveForSettings(): void {
  useOneClick.getState().close();
  useApp.getState().setRoute('settings');
}
