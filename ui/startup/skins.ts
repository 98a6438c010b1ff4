import { readStored, writeStored } from '../state/storage';

export const SKIN_DEFAULT = 'default';
export const SKIN_WHALE_FANTASY = 'kro-skin-whale-fantasy';
export const SKIN_WALLPAPER_WHALE = 'kro-skin-wallpaper-whale';
export const SKIN_BLOOM_STONE = 'kro-skin-bloom-stone';
/** The combined skin: it also changes the main window. */
export const SKIN_KRO_ORIGINAL = 'kro-original-combo';

export type SplashSkin =
  | typeof SKIN_DEFAULT
  | typeof SKIN_WHALE_FANTASY
  | typeof SKIN_WALLPAPER_WHALE
  | typeof SKIN_BLOOM_STONE
  | typeof SKIN_KRO_ORIGINAL;

interface SkinColours {
  readonly skin: SplashSkin;
  readonly accent: string;
  /** The two colours into which the finale's letters split. */
  readonly glitchA: string;
  readonly glitchB: string;
}

const colours = (skin: SplashSkin, accent: string, glitchA: string, glitchB: string): SkinColours => ({
  skin,
  accent,
  glitchA,
  glitchB,
});

export const SPLASH_SKINS: Readonly<Record<SplashSkin, SkinColours>> = {
  [SKIN_DEFAULT]: colours(SKIN_DEFAULT, '#ff7500', '#ff3b30', '#2971b8'),
  [SKIN_WHALE_FANTASY]: colours(SKIN_WHALE_FANTASY, '#b7a5ff', '#f472b6', '#22d3ee'),
  [SKIN_WALLPAPER_WHALE]: colours(SKIN_WALLPAPER_WHALE, '#38bdf8', '#22d3ee', '#f59e0b'),
  [SKIN_BLOOM_STONE]: colours(SKIN_BLOOM_STONE, '#f09080', '#f08070', '#c9a06a'),
  [SKIN_KRO_ORIGINAL]: colours(SKIN_KRO_ORIGINAL, '#ff7500', '#ff3b30', '#2971b8'),
};

const SKIN_STORAGE_KEY = 'nimbra:splash-skin';
/** Sent to this window after each choice, with the skin as its detail. */
export const SKIN_CHANGE_EVENT = 'nimbra:splash-skin-change';

export const parseSplashSkin = (value: unknown): SplashSkin =>
  Object.values(SPLASH_SKINS).find(({ skin }) => skin === value)?.skin ?? SKIN_DEFAULT;

export const loadSplashSkin = (): SplashSkin => parseSplashSkin(readStored(SKIN_STORAGE_KEY));

export function saveSplashSkin(skin: SplashSkin): void {
  writeStored(SKIN_STORAGE_KEY, skin);
  window.dispatchEvent(new CustomEvent(SKIN_CHANGE_EVENT, { detail: skin }));
}
