import { element, isCalm } from './elements';
import type { Timeline } from './timeline';

const GLYPH_WIDE = '０１２３４５６７８９ＡＢＣＤＥＦ';
const GLYPH_NARROW = '0123456789ABCDEF';
const DECODE_TICK = 40;

interface DecodeSlot {
  readonly at: HTMLElement;
  readonly char: string;
  /** When it appears, in milliseconds. */
  readonly delay: number;
}

const isWide = (char: string) =>
  /[\u1100-\u115f\u2e80-\ua4cf\uac00-\ud7a3\uf900-\ufaff\ufe30-\ufe6f\uff00-\uff60\uffe0-\uffe6]/.test(char);

/** A decoy as wide as the character that it stands for, so that a centred line keeps still. */
function glyphFor(char: string): string {
  const glyphs = isWide(char) ? GLYPH_WIDE : GLYPH_NARROW;
  return glyphs[Math.floor(Math.random() * glyphs.length)]!;
}

/** Fills a line character by character; in "decode" mode each is still to be found. */
export function typeIn(
  host: HTMLElement,
  text: string,
  stagger: number,
  mode: 'fade' | 'decode',
): readonly DecodeSlot[] {
  const slots: DecodeSlot[] = [];
  const content: (Node | string)[] = [];
  let count = 0;
  for (let at = 0; at < text.length; at++) {
    const char = text[at]!;
    if (char === ' ') {
      content.push('\u00a0');
      continue;
    }
    const delay = Math.round(count * stagger);
    const shown = element(
      char === '·' ? 'kru-ch kru-sep' : 'kru-ch',
      [mode === 'fade' ? char : glyphFor(char)],
      'span',
    );
    shown.style.transitionDelay = `${delay}ms`;
    if (mode === 'decode') slots.push({ at: shown, char, delay });
    content.push(shown);
    count += 1;
  }
  host.replaceChildren(...content);
  return slots;
}

/** Lets the characters of a line flicker until each is found. */
export class Decoder {
  private stop = () => {};
  private pending: (DecodeSlot & { readonly lock: number })[] = [];

  constructor(private readonly time: Timeline) {}

  startDecode(slots: readonly DecodeSlot[]): void {
    this.stopDecode();
    if (slots.length === 0) return;
    this.pending = slots.map((slot) => ({ ...slot, lock: slot.delay + 100 + Math.random() * 180 }));
    if (isCalm()) {
      this.stopDecode();
      return;
    }
    const started = performance.now();
    this.stop = this.time.every(DECODE_TICK, () => {
      const elapsed = performance.now() - started;
      this.pending = this.pending.filter(({ at, char, lock }) => {
        at.textContent = elapsed >= lock ? char : glyphFor(char);
        return elapsed < lock;
      });
      if (this.pending.length === 0) this.stop();
    });
  }

  /** What was not found yet is shown: a line ends readable. */
  stopDecode(): void {
    this.stop();
    for (const { at, char } of this.pending) at.textContent = char;
    this.pending = [];
  }
}
