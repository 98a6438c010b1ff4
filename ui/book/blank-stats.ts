import type { BookStats } from './book-stats';
import { computeHookStats } from './hook-stats';
import { thrillStats } from './ledger-stats';

/** A book of which nothing is known. */
export const BLANK_STATS: Omit<BookStats, 'workspaceId' | 'loadedAt'> = {
  chapters: 0,
  currentChapter: 0,
  words: 0,
  unsettled: [],
  pendingSettle: [],
  settledCount: 0,
  canonCount: 0,
  planTitle: '',
  planStep: 0,
  planTotal: 9,
  hooks: computeHookStats([], 0),
  thrills: thrillStats(new Map()),
  thrillsKnown: false,
  anchor: { known: false, has: false, version: 0, currentNode: null },
  horizon: { known: false, planned: 0, stale: [] },
  progress: { stalledStreak: 0 },
  mood: { streakTone: null, streak: 0 },
  growth: { known: false, has: false, stale: false, stage: null, detailMissing: [], upgradeStreak: 0 },
};
