import { create } from 'zustand';

interface OneClickJob {
  readonly title: string;
  readonly status: 'pending' | 'running' | 'done' | 'skipped';
}

/** One engine run of a book: its jobs are worked off in order. */
export interface OneClickRun {
  readonly workspaceId: string;
  readonly bookTitle: string;
  readonly mode: 'oneclick' | 'backfill' | 'batch';
  readonly state: 'running' | 'paused' | 'review' | 'done';
  readonly pause?: {
    readonly reason: 'error' | 'stopped' | 'restart' | 'user' | 'gate';
    readonly message: string;
  };
  readonly jobs: readonly OneClickJob[];
}

interface OneClick {
  runs: Readonly<Record<string, OneClickRun>>;
  /** The book whose drawer is open. */
  openFor: string | null;
  openMode: OneClickRun['mode'];
  open(workspaceId: string, mode?: OneClickRun['mode']): void;
  close(): void;
}

export const useOneClick = create<OneClick>()((set) => ({
  runs: {},
  openFor: null,
  openMode: 'oneclick',
  open: (openFor, openMode = 'oneclick') => set({ openFor, openMode }),
  close: () => set({ openFor: null }),
}));

const isFinished = ({ status }: OneClickJob) => status === 'done' || status === 'skipped';

export const isActive = (run: OneClickRun | null | undefined): run is OneClickRun =>
  run !== null && run !== undefined && run.state !== 'done';

export const progressOf = ({ jobs }: OneClickRun) => ({
  done: jobs.filter(isFinished).length,
  total: jobs.length,
  current: jobs.find((job) => !isFinished(job)) ?? null,
});
