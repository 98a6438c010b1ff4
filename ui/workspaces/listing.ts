import { type AppState, useApp } from '../state/app-store';

/** Whether the store's entries are those of its current path, be it from an earlier reading. */
export const isListingKnown = ({ nodesOf, nodesOutdated, currentPath }: AppState): boolean =>
  !nodesOutdated || nodesOf === currentPath;

/** fresh: as last read. stale: an earlier reading of the same folder. unknown: it could not be read at all. */
export const useListing = (): 'fresh' | 'stale' | 'unknown' =>
  useApp((state) => {
    if (!state.nodesOutdated) return 'fresh';
    return isListingKnown(state) ? 'stale' : 'unknown';
  });
