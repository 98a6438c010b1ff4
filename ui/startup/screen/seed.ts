import type { StartupFacts } from '../config';

/** 32-bit FNV-1a over whole UTF-16 units: it only keeps the pictures of one machine alike. */
export function visualHash(text: string): number {
  let hash = 2_166_136_261;
  for (let at = 0; at < text.length; at++) hash = Math.imul(hash ^ text.charCodeAt(at), 16_777_619);
  return hash >>> 0;
}

export const nextState = (state: number, extra = 0): number =>
  (Math.imul(state, 1_664_525) + 1_013_904_223 + extra) >>> 0;

/** Numbers from 0 to 1 that are the same for the same seed. */
export function randomFrom(seed: string): () => number {
  let state = visualHash(seed);
  return () => {
    state = nextState(state);
    return state / 2 ** 32;
  };
}

const given = (fact: unknown, otherwise: string) =>
  fact === undefined || fact === null || fact === '' ? otherwise : String(fact);

export const hashFact = ({ hash }: StartupFacts): string => given(hash, 'KROBOOT');

/** The seed of one effect: the machine's hash and two more of its facts. */
export const seedOf = (facts: StartupFacts, ...more: readonly unknown[]): string =>
  [hashFact(facts), ...more.map((fact) => given(fact, ''))].join('|');
