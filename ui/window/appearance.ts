import { useEffect } from 'react';
import type { Theme } from '../../common/records/settings';
import { useApp } from '../state/app-store';
import { SETTINGS_CHANGED_KEY } from '../state/app-store-session';
import { bridge } from '../state/request';

const shownTheme = (theme: Theme, systemIsDark: boolean) =>
  theme === 'system' ? (systemIsDark ? 'dark' : 'light') : theme;

/** Applies theme and zoom of the client settings to this window, also when another window changes them. */
export function useAppearance() {
  const theme = useApp(({ settings }) => settings?.theme ?? 'system');
  const zoom = useApp(({ settings }) => settings?.uiZoom ?? 1);

  useEffect(() => {
    const system = matchMedia('(prefers-color-scheme: dark)');
    const apply = () => {
      document.documentElement.dataset.theme = shownTheme(theme, system.matches);
    };
    apply();
    if (theme !== 'system') return;
    system.addEventListener('change', apply);
    return () => system.removeEventListener('change', apply);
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
