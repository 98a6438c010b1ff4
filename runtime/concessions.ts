import type { ModelFault } from './fault';

/** What requests leave out or add because the service refused them otherwise. */
export interface Concessions {
  /** Only what any service understands: nothing that saves money, counts tokens or shows the reasoning. */
  readonly plain: boolean;
  readonly withoutLimit: boolean;
  /** Which earlier answers go back with their thoughts: those that had some, every one, or none. */
  readonly thoughts: 'own' | 'all' | 'none';
}

export const NO_CONCESSIONS: Concessions = { plain: false, withoutLimit: false, thoughts: 'own' };

/** What to try after a refusal, or null when nothing is left to concede. */
export function concede(made: Concessions, { message, kind }: ModelFault): Concessions | null {
  const text = `${message} ${kind.detail}`;
  if (/reasoning_content/.test(text) && made.thoughts === 'own') {
    const isWanted = /miss|must|requir|pass(?:ed)? back|expected|缺/i.test(text);
    return { ...made, thoughts: isWanted ? 'all' : 'none' };
  }
  const isAboutLimit = /max_(?:completion_|output_)?tokens/.test(text);
  if (!made.plain && !isAboutLimit) return { ...made, plain: true };
  if (!made.withoutLimit) return { ...made, withoutLimit: true };
  return made.plain ? null : { ...made, plain: true };
}
