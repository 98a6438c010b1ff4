import type { StartupConfig, StartupFacts } from '../config';
import '../globals';

/** The configuration with what this application's host leaves to the screen. */
export interface RuntimeConfig extends StartupConfig {
  readonly facts: StartupFacts;
  /** "zh": Chinese only; "both": Chinese, then English; else English only. */
  readonly voiceLang: string;
  readonly voiceVolume: number;
  readonly voiceCue: boolean;
  /** Milliseconds before speech starts. */
  readonly voiceLead: number;
  readonly bgm: boolean;
  readonly bgmVolume: number;
  readonly bgmDuck: boolean;
}

const DEFAULTS: RuntimeConfig = {
  enabled: true,
  theme: 'dark',
  requireInteraction: false,
  allowSkip: true,
  speed: 1,
  sound: true,
  sfx: 'synth',
  voice: false,
  identity: '',
  identityId: '',
  accessLevel: '',
  logoSvg: '',
  logoViewBox: '0 0 512 512',
  logoLabel: '',
  logoSub: '',
  brand1: '',
  brand2: '',
  brand3a: '',
  brand3b: '',
  orgZh: '',
  orgEn: '',
  orgSub: '',
  welcomeBox: '',
  footer: '',
  logoDrawPlan: [],
  skin: 'default',
  accent: '#ff7500',
  glitchA: '#ff3b30',
  glitchB: '#2971b8',
  facts: {},
  voiceLang: 'zh',
  voiceVolume: 0.9,
  voiceCue: true,
  voiceLead: 120,
  bgm: true,
  bgmVolume: 0.4,
  bgmDuck: true,
};

export function cfg(): RuntimeConfig {
  const config = { ...DEFAULTS, ...window.__KRO_STARTUP__ };
  const isRecord = typeof config.facts === 'object' && config.facts !== null;
  return isRecord ? config : { ...config, facts: {} };
}

/** A fact as the screen shows it. */
export const factText = (fact: unknown): string =>
  fact === undefined || fact === null || fact === '' ? '—' : String(fact);

export const clamp = (value: number, from: number, to: number): number => Math.min(to, Math.max(from, value));
