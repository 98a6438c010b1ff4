import { useEffect, useState } from 'react';
import type { DesktopAgentInfo } from '../../common/records/provider';
import { useApp } from '../state/app-store';
import { latest } from '../state/latest';
import { BACKGROUND, invoke, on } from '../state/request';
import { desktopInfoFailed } from './desktop-agent';

/** The assistant of the computer that hosts a workspace, kept fresh; null until it was asked. */
export function useDesktopAgent(workspaceId: string | null): DesktopAgentInfo | null {
  const [read, setRead] = useState<{ workspaceId: string; info: DesktopAgentInfo } | null>(null);
  const host = useApp(({ workspaces }) => {
    const workspace = workspaces.find(({ id }) => id === workspaceId);
    return workspace?.hostOnline ? workspace.hostDeviceId : null;
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: that computer comes and goes.
  useEffect(() => {
    if (!workspaceId) return;
    const ask = latest();
    const load = async () => {
      const isCurrent = ask();
      const info = await invoke('workspace:desktop-agent', { workspaceId }, BACKGROUND).catch(
        desktopInfoFailed,
      );
      if (isCurrent()) setRead({ workspaceId, info });
    };
    void load();
    const stops = [
      on('ws:state', ({ state }) => state === 'online' && void load()),
      on('agent:providers-changed', () => void load()),
    ];
    return () => {
      ask();
      for (const stop of stops) stop();
    };
  }, [workspaceId, host]);
  return read?.workspaceId === workspaceId ? (read?.info ?? null) : null;
}
