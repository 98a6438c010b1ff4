import type { Invoke } from '../shell/request';
import type { BookProfile } from './book-profile';

/** A book's writing state at one moment. */
export interface BookStats {
  readonly loadedAt: number;
  readonly planTitle: string;
  /** Chapters written. */
  readonly chapters: number;
  /** Chapters written and not settled yet. */
  readonly unsettled: readonly number[];
  /** `attention`: foreshadowing that is due to be resolved. */
  readonly hooks: { readonly attention: readonly unknown[] };
}

export interface BookStatsDeps {
  readonly invoke: Invoke;
  readonly readFile: (workspaceId: string, path: string) => Promise<string | null>;
  /** The book's files lie on this computer: only then are they read. */
  readonly filesLocal: boolean;
  readonly now?: number;
}

const FRESH_MS = 30_000;
const RETRY_MS = 10_000;

const snapshots = new Map<string, BookStats>();
const failures = new Map<string, number>();
const stale = new Set<string>();
const loading = new Map<string, Promise<BookStats>>();
const listeners = new Set<(workspaceId: string) => void>();

export const peekBookStats = (workspaceId: string): BookStats | null => snapshots.get(workspaceId) ?? null;

export const hasBookStatsFailure = (workspaceId: string): boolean => failures.has(workspaceId);

export function isBookStatsFresh(workspaceId: string, now = Date.now()): boolean {
  const snapshot = snapshots.get(workspaceId);
  if (!snapshot || stale.has(workspaceId) || failures.has(workspaceId)) return false;
  return now - snapshot.loadedAt < FRESH_MS;
}

/** Whether a load is due by itself; after a failure it waits a while. */
export function needsRefresh(workspaceId: string, now = Date.now()): boolean {
  const failedAt = failures.get(workspaceId);
  if (failedAt !== undefined && now - failedAt < RETRY_MS) return false;
  return !isBookStatsFresh(workspaceId, now);
}

/** Called after every load and every invalidation of a book's statistics. */
export function subscribeBookStats(listener: (workspaceId: string) => void): () => void {
  listeners.add(listener);
  return () => {
    listeners.delete(listener);
  };
}

const notify = (workspaceId: string) => {
  for (const listener of [...listeners]) listener(workspaceId);
};

export function invalidateBookStats(workspaceId: string): void {
  stale.add(workspaceId);
  notify(workspaceId);
}

/** Answers what is fresh, joins a load under way, or loads; one load per book at a time. */
export function fetchBookStats(
  workspaceId: string,
  profile: BookProfile,
  deps: BookStatsDeps,
  force = false,
): Promise<BookStats> {
  const snapshot = snapshots.get(workspaceId);
  if (!force && snapshot && isBookStatsFresh(workspaceId, deps.now)) return Promise.resolve(snapshot);
  const running = loading.get(workspaceId);
  if (running) return running;
  stale.delete(workspaceId);
  // Its parsers are large and not needed for the first screen.
  const started = import('./load-book-stats')
    .then(({ loadBookStats }) => loadBookStats(workspaceId, profile, deps))
    .then(
      (stats) => {
        snapshots.set(workspaceId, stats);
        failures.delete(workspaceId);
        return stats;
      },
      (error) => {
        failures.set(workspaceId, deps.now ?? Date.now());
        throw error;
      },
    )
    .finally(() => {
      loading.delete(workspaceId);
      notify(workspaceId);
    });
  loading.set(workspaceId, started);
  return started;
}
