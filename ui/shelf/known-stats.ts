import { type BookStats, bookStatsReadFailures } from '../book/book-stats';
import { type BookRow, filesLocalOf, useShelfStats } from '../shell/book-state';

/** Statistics that tell something of a book: without its folder tree it would only look empty. */
export const knownStats = (stats: BookStats | null | undefined): BookStats | undefined =>
  stats && !bookStatsReadFailures(stats).includes('node:tree') ? stats : undefined;

/** What is known of the books of the shelf, loaded one after another. */
export function useKnownStats(books: readonly BookRow[]): {
  readonly byId: ReadonlyMap<string, BookStats>;
  readonly loading: boolean;
} {
  const { byId, loading } = useShelfStats(
    books.map(({ id, workspace }) => ({ id, filesLocal: filesLocalOf(workspace) })),
  );
  return { byId: new Map([...byId].filter(([, stats]) => knownStats(stats))), loading };
}
