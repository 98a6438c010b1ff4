import { useEffect } from 'react';
import type { Theme } from '../../common/records/settings';
import { useApp } from './app-store';
import { bridge, invoke } from './request';

const DARK = '(prefers-color-scheme: dark)';

const shownTheme = (theme: Theme, systemIsDark: boolean) =>
  theme === 'system' ? (systemIsDark ? 'dark' : 'light') : theme;

/** Applies theme, background picture and zoom of the client settings to this window. */
export function useAppearance() {
  const theme = useApp(({ settings }) => settings?.theme ?? 'system');
  const dim = useApp(({ settings }) => settings?.bgDim ?? 72);
  const image = useApp(({ settings }) => settings?.bgImage ?? '');
  const zoom = useApp(({ settings }) => settings?.uiZoom ?? 1);

  useEffect(() => {
    const system = matchMedia(DARK);
    const apply = () => {
      document.documentElement.dataset.theme = shownTheme(theme, system.matches);
    };
    apply();
    if (theme !== 'system') return;
    system.addEventListener('change', apply);
    return () => system.removeEventListener('change', apply);
  }, [theme]);

  useEffect(() => {
    document.documentElement.style.setProperty('--background-veil', `${dim}%`);
  }, [dim]);

  useEffect(() => {
    const root = document.documentElement;
    const clear = () => {
      delete root.dataset.background;
      root.style.removeProperty('--background-image');
    };
    if (!image) return clear();
    let current = true;
    invoke('settings:bg-data', {}, { background: true }).then(
      ({ dataUrl }) => {
        if (!current || !dataUrl) return;
        root.dataset.background = 'on';
        root.style.setProperty('--background-image', `url("${dataUrl}")`);
      },
      () => {},
    );
    return () => {
      current = false;
      clear();
    };
  }, [image]);

  useEffect(() => bridge()?.setZoomFactor?.(zoom), [zoom]);
}
