import { useEffect } from 'react';
import { refreshWorkspacesQuietly, useApp } from '../state/app-store';
import { isSyncing } from './sync-progress';

/** A space's number of files and its size are known anew once its catalogue is. */
export function useFreshCounts(): void {
  const isBusy = useApp(({ statusByWs }) => Object.values(statusByWs).some(isSyncing));
  useEffect(() => {
    if (!isBusy) void refreshWorkspacesQuietly();
  }, [isBusy]);
}
