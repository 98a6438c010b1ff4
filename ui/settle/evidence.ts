/** Checks an assistant's quotes against the chapter that they claim to come from. */

import type { GrowthLadder } from '../book/growth-ladder';
import type { GrowthEvidence, GrowthFacts } from '../book/ledgers';

export type EvidenceState =
  /** The quote stands in the chapter. */
  | 'verified'
  /** There is a quote, but it is too short or not in the chapter. */
  | 'unverified'
  | 'none';

const MIN_EVIDENCE = 4;
/** Growth lasts longer than one chapter, so its quotes must say more. */
const MIN_GROWTH_EVIDENCE = 8;

const PUNCTUATION = /[\s\u3000"'“”‘’「」『』…。，、！？：；（）《》【】\-—–·.,!?:;()]/g;
const dense = (text: string) => text.normalize('NFKC').replace(PUNCTUATION, '');

/** Spacing, punctuation and full-width forms may differ, words may not. */
export function verifyEvidence(quote: string | null | undefined, chapterText: string): EvidenceState {
  if (!quote?.trim()) return 'none';
  const wanted = dense(quote);
  return wanted.length >= MIN_EVIDENCE && dense(chapterText).includes(wanted) ? 'verified' : 'unverified';
}

export const GROWTH_PARTS = ['positions', 'breakthrough', 'resources'] as const;
export type GrowthPart = (typeof GROWTH_PARTS)[number];
export const GROWTH_PART_LABEL: Readonly<Record<GrowthPart, string>> = {
  positions: '位置',
  breakthrough: '突破',
  resources: '资源',
};

export interface GrowthPartCheck {
  readonly present: boolean;
  readonly state: EvidenceState;
  /** It names a stage that the ladder does not have. */
  readonly badId: boolean;
}
export type GrowthChecks = Readonly<Record<GrowthPart, GrowthPartCheck>>;

export function verifyGrowthParts(
  growth: GrowthFacts,
  evidence: GrowthEvidence | null | undefined,
  chapterText: string,
  { ladders }: Pick<GrowthLadder, 'ladders'>,
): GrowthChecks {
  const known = new Set(ladders.flatMap(({ stages }) => stages.map(({ id }) => id)));
  const check = (part: GrowthPart, present: boolean, ids: readonly string[]): GrowthPartCheck => {
    const quote = evidence?.[part].trim() ?? '';
    const isLiteral = quote.length >= MIN_GROWTH_EVIDENCE && chapterText.includes(quote);
    const state = isLiteral ? verifyEvidence(quote, chapterText) : 'unverified';
    return {
      present,
      state: present && quote ? state : 'none',
      badId: ids.some((id) => !known.has(id)),
    };
  };
  const { positions, breakthrough, resources } = growth;
  const stages = Object.values(positions);
  const { gain, spend, hold } = resources;
  return {
    positions: check('positions', stages.length > 0, stages),
    breakthrough: check(
      'breakthrough',
      breakthrough !== null,
      breakthrough ? [breakthrough.from, breakthrough.to] : [],
    ),
    resources: check('resources', gain.length + spend.length + hold.length > 0, []),
  };
}
