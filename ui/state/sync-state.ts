import type { SyncPhase, SyncStatusSnapshot, SyncStopped } from '../../common/records/sync';
import type { WorkspaceListItem } from '../../common/records/workspace';

/** What a sync engine pushes; one that stopped says less. */
export type SyncReport = SyncStatusSnapshot | SyncStopped;

export interface SyncEntry {
  readonly workspaceId: string;
  readonly name: string;
  /** "offline": the folder is bound here and this computer hosts it, but no engine runs. */
  readonly phase: SyncPhase | 'offline';
  /** Done and all items of the engine's current run. */
  readonly run: { readonly done: number; readonly total: number } | null;
  readonly queueLength: number;
  /** Why it has stopped, and what the author should know of it. */
  readonly trouble: string | null;
}

/**
 * The state of every listed workspace that this computer reports for: as last pushed, and until a push has
 * come as the workspace list knew it. Those that reported come first, in the order in which they did.
 */
export function syncEntries(
  workspaces: readonly WorkspaceListItem[],
  statusByWs: Readonly<Record<string, SyncReport>>,
): SyncEntry[] {
  const byId = new Map(workspaces.map((workspace) => [workspace.id, workspace]));
  const pushed = Object.values(statusByWs).flatMap((report) => {
    const workspace = byId.get(report.workspaceId);
    // An old folder of a book that another computer hosts has nothing to report, and nothing is wrong with it.
    const isElsewhere = 'code' in report && report.code === 'HOST_ALREADY_BOUND';
    return workspace && !isElsewhere ? [entryOf(workspace, report)] : [];
  });
  const listed = workspaces
    .filter(({ id }) => !statusByWs[id])
    .flatMap((workspace) => {
      if (workspace.syncStatus) return [entryOf(workspace, workspace.syncStatus)];
      const idle = workspace.localPath !== null && workspace.hostIsMe && !workspace.online;
      return idle ? [entryOf(workspace, { phase: 'offline' })] : [];
    });
  return [...pushed, ...listed];
}

function entryOf(
  { id, name }: WorkspaceListItem,
  report: Partial<Omit<SyncStatusSnapshot, 'phase'>> & { readonly phase: SyncEntry['phase'] },
): SyncEntry {
  const { phase, sessionTotal = 0, sessionDone = 0, queueLength = 0, message } = report;
  return {
    workspaceId: id,
    name: name || id.slice(0, 8),
    phase,
    run: phase === 'indexing' && sessionTotal > 0 ? { done: sessionDone, total: sessionTotal } : null,
    queueLength,
    trouble: ((phase === 'error' || phase === 'blocked') && message) || null,
  };
}
