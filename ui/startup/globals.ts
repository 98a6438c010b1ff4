import type { StartupConfig } from './config';
import type { SplashSkin } from './skins';

/** What a running startup screen lets others do. */
interface StartupControls {
  speak(en: string, zh: string): Promise<number>;
  speakName(name: string): Promise<number>;
  readonly voice: SpeechSynthesisVoice | null;
  /** Ends this screen at once and plays a new one with the configuration that is set now. */
  replay(): void;
  skip(): void;
  finish(): void;
  readonly config: StartupConfig;
}

/** The light field behind the screen. */
interface FieldHandle {
  readonly frames: number;
  width(): number;
  height(): number;
  draw(time?: number, still?: boolean): void;
  stop(): void;
}

/** The startup screen and its host share these names and nothing else. */
declare global {
  interface Window {
    __NIMBRA_SPLASH__?: { readonly preview: (skin: SplashSkin) => void };
    __KRO_STARTUP__?: StartupConfig;
    __KRO_STARTUP_SCRIPT_URL__?: string;
    __KRO_STARTUP_API__?: StartupControls;
    /** An instance runs in this page. */
    __KRO_STARTUP_LOADED__?: boolean;
    __KRO_STARTUP_SKIP__?: boolean;
    __KRO_STARTUP_FIELD__?: FieldHandle;
  }
}
