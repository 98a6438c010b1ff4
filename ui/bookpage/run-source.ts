/** Where the writing console gets its runs from, and who draws the parts that belong to the engine. */

import type { ComponentType } from 'react';
import { useOneClick } from '../oneclick/one-click-store';
import type { WritingRun } from './writing-run';

interface RunViews {
  /** The running engine; none before sign-in. */
  getEngine(): { pause(workspaceId: string): void | Promise<void> } | null;
  readonly JobList: ComponentType<{ run: WritingRun; now: number }>;
  readonly LiveTail: ComponentType<{ run: WritingRun; onOpenChat: () => void }>;
}

/** Null until the engine stands; no run exists before. */
export const runViews: RunViews | null = null as RunViews | null;

/** The book's run; its record grows with the engine. */
export const useWritingRun = (workspaceId: string): WritingRun | undefined =>
  useOneClick(({ runs }) => runs[workspaceId]) as WritingRun | undefined;

export const openRun = (workspaceId: string, mode: WritingRun['mode']): void =>
  useOneClick.getState().open(workspaceId, mode);
