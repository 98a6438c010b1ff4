import { useEffect, useLayoutEffect, useSyncExternalStore } from 'react';
import type { Theme } from '../../common/records/settings';
import { useApp } from '../state/app-store';
import { SETTINGS_CHANGED_KEY } from '../state/app-store-session';
import { bridge } from '../state/request';
import { readStored, writeStored } from '../state/storage';

/** A window opens in the theme that was last seen, as its settings come a moment later. */
const LAST_THEME_KEY = 'nimbra.theme';

const systemDark = () => matchMedia('(prefers-color-scheme: dark)');

function followSystem(changed: () => void): () => void {
  const system = systemDark();
  system.addEventListener('change', changed);
  return () => system.removeEventListener('change', changed);
}

/** The theme that is seen: the chosen one, or the system's where the user follows it. */
export function useShownTheme(): Exclude<Theme, 'system'> {
  const theme = useApp(
    ({ settings }) => settings?.theme ?? (readStored(LAST_THEME_KEY) as Theme) ?? 'system',
  );
  const isSystemDark = useSyncExternalStore(followSystem, () => systemDark().matches);
  return theme === 'system' ? (isSystemDark ? 'dark' : 'light') : theme;
}

/** Applies theme and zoom of the client settings to this window, also when another window changes them. */
export function useAppearance() {
  const theme = useShownTheme();
  const chosen = useApp(({ settings }) => settings?.theme);
  const zoom = useApp(({ settings }) => settings?.uiZoom ?? 1);

  useLayoutEffect(() => {
    document.documentElement.dataset.theme = theme;
  }, [theme]);

  useEffect(() => {
    if (chosen) writeStored(LAST_THEME_KEY, chosen);
  }, [chosen]);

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
