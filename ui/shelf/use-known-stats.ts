import { type BookRow, filesLocalOf, useShelfStats } from '../book/book-state';
import type { BookStats } from '../book/book-stats';
import { knownStats } from '../book/known-stats';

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
