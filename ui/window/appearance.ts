import { useEffect, useSyncExternalStore } from 'react';
import type { Theme } from '../../common/records/settings';
import { useApp } from '../state/app-store';
import { SETTINGS_CHANGED_KEY } from '../state/app-store-session';
import { bridge } from '../state/request';

const systemDark = () => matchMedia('(prefers-color-scheme: dark)');

function followSystem(changed: () => void): () => void {
  const system = systemDark();
  system.addEventListener('change', changed);
  return () => system.removeEventListener('change', changed);
}

/** The theme that is seen: the chosen one, or the system's where the user follows it. */
export function useShownTheme(): Exclude<Theme, 'system'> {
  const theme = useApp(({ settings }) => settings?.theme ?? 'system');
  const isSystemDark = useSyncExternalStore(followSystem, () => systemDark().matches);
  return theme === 'system' ? (isSystemDark ? 'dark' : 'light') : theme;
}

/** Applies theme and zoom of the client settings to this window, also when another window changes them. */
export function useAppearance() {
  const theme = useShownTheme();
  const zoom = useApp(({ settings }) => settings?.uiZoom ?? 1);

  useEffect(() => {
    document.documentElement.dataset.theme = theme;
  }, [theme]);

  useEffect(() => {
    const follow = ({ key }: StorageEvent) => {
      if (key !== SETTINGS_CHANGED_KEY || !useApp.getState().authenticated) return;
      useApp
        .getState()
        .refreshSettings()
        .catch(() => {});
    };
    window.addEventListener('storage', follow);
    return () => window.removeEventListener('storage', follow);
  }, []);

  useEffect(() => bridge()?.setZoomFactor?.(zoom), [zoom]);
}
