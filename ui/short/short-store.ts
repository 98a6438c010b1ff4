import { create } from 'zustand';
import type { ShortRun } from './run-model';

interface ShortStories {
  /** By workspace. */
  readonly runs: Readonly<Record<string, ShortRun>>;
  /** The story whose drawer is open. */
  readonly openFor: string | null;
  setRun(run: ShortRun): void;
  removeRun(workspaceId: string): void;
  open(workspaceId: string): void;
  close(): void;
}

/** The runs of all short stories, and the drawer that shows one. Only the engine writes runs. */
export const useShortStory = create<ShortStories>()((set) => ({
  runs: {},
  openFor: null,
  setRun: (run) => set(({ runs }) => ({ runs: { ...runs, [run.workspaceId]: run } })),
  removeRun: (workspaceId) => set(({ runs: { [workspaceId]: _, ...runs } }) => ({ runs })),
  open: (openFor) => set({ openFor }),
  close: () => set({ openFor: null }),
}));
