import type { WorkspaceListItem } from '../../common/records/workspace';
import { useApp } from '../state/app-store';
import type { SyncReport } from '../state/sync-state';

/** What a space's engine said last: as pushed, and before any push as the list of spaces had it. */
export const useSyncReport = (ws: Pick<WorkspaceListItem, 'id' | 'syncStatus'>): SyncReport | null =>
  useApp(({ statusByWs }) => statusByWs[ws.id]) ?? ws.syncStatus;
