/** The requests that failed while a book's statistics were loaded: their figures are missing, not zero. */

export type StatsSource = 'node:tree' | 'hooks:list' | 'knowledge:bases' | 'knowledge:plan-list';

/** By snapshot; the loader of the statistics fills it. */
export const failedSources = new WeakMap<object, readonly StatsSource[]>();

export const bookStatsReadFailures = (stats: object): StatsSource[] => [...(failedSources.get(stats) ?? [])];
