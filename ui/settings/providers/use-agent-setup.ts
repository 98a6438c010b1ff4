import { useCallback, useEffect, useRef, useState } from 'react';
import type { AgentProvidersView, RuntimeStatus } from '../../../common/records/provider';
import { useApp } from '../../state/app-store';
import { refreshServerRecommended } from '../../state/model-routes';
import { BACKGROUND, invoke, on } from '../../state/request';

/** What the core knows of the local agent, kept in step with it while the panel is shown. */
export function useAgentSetup() {
  const [view, setView] = useState<AgentProvidersView | null>(null);
  const [runtime, setRuntime] = useState<RuntimeStatus | null>(null);
  const shown = useRef(false);

  const load = useCallback(async () => {
    const [providers, status] = await Promise.allSettled([
      invoke('local-agent:providers', { includeImageOnly: true }, BACKGROUND),
      invoke('local-agent:status', {}, BACKGROUND),
    ]);
    if (!shown.current) return;
    if (providers.status === 'fulfilled') setView(providers.value);
    if (status.status === 'fulfilled') setRuntime(status.value.runtime);
    // The stages' recommendations name models of these providers.
    await refreshServerRecommended();
    const failed = [providers, status].find((read) => read.status === 'rejected');
    if (failed && shown.current) useApp.getState().handleError(failed.reason);
  }, []);

  useEffect(() => {
    shown.current = true;
    void load();
    // Without a network this takes long, and what is stored here can be shown meanwhile.
    invoke('local-agent:cloud-sync', undefined, BACKGROUND).then(load, () => {});
    const unsubscribe = on('agent:providers-changed', load);
    return () => {
      shown.current = false;
      unsubscribe();
    };
  }, [load]);

  return { view, runtime, load };
}
