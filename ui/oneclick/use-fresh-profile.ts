import { useEffect, useState } from 'react';
import { syncBookProfileNow } from '../book/profile-sync';
import { useApp } from '../state/app-store';
import { type Invoke, invoke } from '../state/request';

const inBackground = ((channel, payload, options) =>
  invoke(channel, ...([payload, { ...options, background: true }] as never))) as Invoke;

type ProfileState = 'fresh' | 'syncing' | 'failed';

/** Brings the book's settings up to date before a run is begun with them. */
export function useFreshProfile(workspaceId: string, isWanted: boolean): ProfileState {
  const authenticated = useApp((app) => app.authenticated);
  const userId = useApp(({ profile }) => profile?.userId);
  const isDue = isWanted && authenticated;
  const [state, setState] = useState<ProfileState>(isDue ? 'syncing' : 'fresh');
  useEffect(() => {
    if (!isDue) {
      setState('fresh');
      return;
    }
    let isOpen = true;
    const isCurrent = () => {
      const app = useApp.getState();
      return isOpen && app.authenticated && app.profile?.userId === userId;
    };
    setState('syncing');
    syncBookProfileNow({ workspaceIds: [workspaceId], invoke: inBackground, isCurrent }).then(
      () => isOpen && setState('fresh'),
      () => isOpen && setState('failed'),
    );
    return () => {
      isOpen = false;
    };
  }, [workspaceId, isDue, userId]);
  return state;
}
