import type { SplashSkin } from './skins';

declare global {
  interface Window {
    /** Plays the startup screen again, whatever was shown before. */
    __NIMBRA_SPLASH__?: { readonly preview: (skin: SplashSkin) => void };
  }
}
