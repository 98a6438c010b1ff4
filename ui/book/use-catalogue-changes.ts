import { useEffect } from 'react';
import { isUpToDate } from '../../common/records/sync';
import { on } from '../state/request';

/** Many files of a book change at once. */
const BURST_MS = 600;

/** Calls `refresh` when the catalogue of a book has changed: new files are in it a moment after they are written. */
export function useCatalogueChanges(workspaceId: string | null | undefined, refresh: () => void): void {
  useEffect(() => {
    let burst: ReturnType<typeof setTimeout> | undefined;
    let wasUpToDate = false;
    const soon = (changed: string | undefined) => {
      if (!workspaceId || changed !== workspaceId) return;
      clearTimeout(burst);
      burst = setTimeout(refresh, BURST_MS);
    };
    const silence = [
      on('ws:event', (event) => event.t === 'sync.changed' && soon(event.workspaceId)),
      on('sync:status-changed', (report) => {
        if (report.workspaceId !== workspaceId) return;
        // An engine at rest says so again and again.
        if (isUpToDate(report) && !wasUpToDate) soon(report.workspaceId);
        wasUpToDate = isUpToDate(report);
      }),
    ];
    return () => {
      clearTimeout(burst);
      for (const stop of silence) stop();
    };
  }, [workspaceId, refresh]);
}
