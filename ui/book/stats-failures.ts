/** The requests that failed while a book's statistics were loaded: their figures are missing, not zero. */

import type { RecordChannel } from './book-records';

export type StatsSource = 'node:tree' | RecordChannel;

/** By snapshot; the loader of the statistics fills it. */
export const failedSources = new WeakMap<object, readonly StatsSource[]>();

export const bookStatsReadFailures = (stats: object): StatsSource[] => [...(failedSources.get(stats) ?? [])];
