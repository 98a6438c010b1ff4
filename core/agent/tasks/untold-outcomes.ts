import { isOutOfReach } from '../../../common/errors';
import type { DesktopTask } from '../../../common/records/task';
import type { LocalAgentDeps } from '../turn/agent-deps';

/** By task, how it ended while the service was out of reach. It would be given out again, on files that changed. */
const untold = new Map<string, () => Promise<unknown>>();

/** Keeps an outcome that did not get through for one of the next polls; false when the service has refused it. */
export function keepUntold(taskId: string, error: unknown, tell: () => Promise<unknown>): boolean {
  if (!isOutOfReach(error)) return false;
  untold.set(taskId, tell);
  return true;
}

/** Tells the service how a task of its list ended, if that was kept; answers whether it was. */
export async function tellKept(
  { api }: Pick<LocalAgentDeps, 'api'>,
  { id, status }: DesktopTask,
): Promise<boolean> {
  const tell = untold.get(id);
  if (!tell) return false;
  try {
    // It was taken from this computer for its silence; only who holds a task can end it.
    if (status === 'queued') await api().claimDesktopTask(id);
  } catch {
    return true;
  }
  untold.delete(id);
  await tell();
  return true;
}

/** Forgets the tasks that the service no longer lists: it has heard of them after all. */
export function dropTold(listed: readonly DesktopTask[]): void {
  for (const id of untold.keys()) if (!listed.some((task) => task.id === id)) untold.delete(id);
}
