import { useSyncExternalStore } from 'react';
import { parentOf } from '../../common/paths';
import type { NodeEntry } from '../../common/records/node';
import { useApp } from '../state/app-store';

/**
 * Whether the folder that is shown could not be listed. The store keeps the entries of the folder before it then,
 * and without this an unreachable folder would pass for an empty one.
 */
let failed = false;
let before: readonly NodeEntry[] = [];

useApp.subscribe((now, last) => {
  const opened = now.currentWorkspaceId !== last.currentWorkspaceId;
  if (now.nodesLoading && (opened || !last.nodesLoading)) before = now.nodes;
  if (!now.nodesLoading && last.nodesLoading) failed = now.nodes === before;
});

/** Whether the store's entries are those of its current path, be it from an earlier reading. */
export function isListingKnown(): boolean {
  const { nodes, currentPath } = useApp.getState();
  return !failed || (nodes[0] !== undefined && parentOf(nodes[0].path) === currentPath);
}

/** fresh: as last read. stale: an earlier reading of the same folder. unknown: it could not be read at all. */
export const useListing = (): 'fresh' | 'stale' | 'unknown' =>
  useSyncExternalStore(useApp.subscribe, () => {
    if (!failed) return 'fresh';
    return isListingKnown() ? 'stale' : 'unknown';
  });
