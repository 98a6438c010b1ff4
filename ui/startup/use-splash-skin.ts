import { useEffect, useState } from 'react';
import { loadSplashSkin, parseSplashSkin, SKIN_CHANGE_EVENT } from './skins';

/** The chosen skin, also when it is chosen while the window is open. */
export function useSplashSkin() {
  const [skin, setSkin] = useState(loadSplashSkin);
  useEffect(() => {
    const follow = (event: Event) => setSkin(parseSplashSkin((event as CustomEvent).detail));
    window.addEventListener(SKIN_CHANGE_EVENT, follow);
    return () => window.removeEventListener(SKIN_CHANGE_EVENT, follow);
  }, []);
  return skin;
}
