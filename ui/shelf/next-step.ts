import type { BookStats } from '../book/book-stats';
import { type NextAction, nextActionOf } from '../book/next-action';
import { bookStatsReadFailures } from '../book/stats-failures';

/** None while a record is missing: it would send the author to do what is done. */
export const nextStepOf = (stats: BookStats): NextAction | null =>
  bookStatsReadFailures(stats).length > 0 ? null : nextActionOf(stats);
