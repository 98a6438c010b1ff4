import { create } from 'zustand';
import type { AgentStatusEntry } from '../../common/agent/pushes';
import type { Invoke, On } from '../shell/request';

interface AgentLive {
  /** Whether the agent runtime exists; null until the core has said so. */
  available: boolean | null;
  /** The turns that run now. */
  running: readonly AgentStatusEntry[];
}

/** What the local agent is doing, for every page of this window. */
export const useAgentLive = create<AgentLive>()(() => ({ available: null, running: [] }));

const WHILE_RUNNING_MS = 10_000;

interface Core {
  readonly on: On;
  readonly invoke: Invoke;
}

/** Keeps the running turns in step with the core until it is disposed. */
export function startAgentLiveSync({ on, invoke }: Core) {
  let disposed = false;
  let pushes = 0;

  const hydrate = async () => {
    const before = pushes;
    const status = await invoke('local-agent:status', undefined, { background: true }).catch(() => null);
    if (disposed || !status) return;
    useAgentLive.setState({ available: status.runtime.available });
    // What was pushed meanwhile is newer than this answer.
    if (before === pushes) useAgentLive.setState({ running: status.running });
  };
  const onShown = () => {
    if (!document.hidden) void hydrate();
  };

  const unsubscribe = on('agent:local-status', (running) => {
    pushes += 1;
    useAgentLive.setState({ running });
  });
  window.addEventListener('focus', onShown);
  document.addEventListener('visibilitychange', onShown);
  const timer = setInterval(() => {
    if (useAgentLive.getState().running.length > 0) void hydrate();
  }, WHILE_RUNNING_MS);
  void hydrate();

  return {
    hydrate,
    dispose() {
      disposed = true;
      unsubscribe();
      window.removeEventListener('focus', onShown);
      document.removeEventListener('visibilitychange', onShown);
      clearInterval(timer);
    },
  };
}
