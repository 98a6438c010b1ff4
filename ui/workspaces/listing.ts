import { useSyncExternalStore } from 'react';
import type { NodeEntry } from '../../common/records/node';
import { useApp } from '../shell/app-store';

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

export const listingFailed = (): boolean => failed;

export const useListingFailed = (): boolean => useSyncExternalStore(useApp.subscribe, listingFailed);
