import { useEffect } from 'react';
import { refreshWorkspacesQuietly, useApp } from '../state/app-store';
import { isSyncing } from './sync-progress';

/** The number of files in each space and their size, for a page that comes into view or whose catalogue is done. */
export function useFreshCounts(route: string): void {
  const isWanted = useApp((app) => app.route === route && !Object.values(app.statusByWs).some(isSyncing));
  useEffect(() => {
    if (isWanted) void refreshWorkspacesQuietly();
  }, [isWanted]);
}
