/** What the author chose of a settlement under review, and how much of that is still to be written. */

import type { SettleTally } from '../book/apply-settlement';
import { type CheckedReview, reviewEvidenceError, selectedPlanningReview } from '../book/planning-review';
import {
  emptyDone,
  type HookNames,
  knownOps,
  pendingSettleCount,
  type SettleDone,
  type SettleResult,
  type SettleSelection,
} from '../book/settlement';
import type { GrowthPart } from './evidence';
import type { ItemList } from './rebuild-review';

export interface SettleReview {
  readonly result: SettleResult;
  readonly sel: Readonly<Record<ItemList, ReadonlySet<number>>>;
  /** The comparisons with the plan that the author confirms, one by one. */
  readonly planningIdx: ReadonlySet<number>;
  /** Also write the confirmed comparisons into the summary. */
  readonly reviewInSummary: boolean;
  readonly growth: Readonly<Record<GrowthPart, boolean>>;
  readonly done: SettleDone;
  /** What the last apply did. */
  readonly applied: SettleTally | null;
  /** What the summary said when it was last written. */
  readonly savedSummary: string | null;
  readonly savedReview: string | null;
}

const allOf = (items: readonly unknown[]): ReadonlySet<number> => new Set(items.keys());

/** A result as the author first sees it: all that can be written is ticked, but the comparisons with the plan. */
export const reviewOf = (result: SettleResult, hooks: HookNames['hooks']): SettleReview => ({
  result,
  sel: {
    newIdx: allOf(result.newHookCandidates),
    opIdx: knownOps(result, hooks),
    canonIdx: allOf(result.canonUpdates),
    thrillIdx: allOf(result.thrills),
  },
  planningIdx: new Set(),
  reviewInSummary: false,
  growth: { positions: true, breakthrough: true, resources: true },
  done: emptyDone(),
  applied: null,
  savedSummary: null,
  savedReview: null,
});

export function flipped(chosen: ReadonlySet<number>, index: number): ReadonlySet<number> {
  const next = new Set(chosen);
  if (!next.delete(index)) next.add(index);
  return next;
}

export interface SettleBody {
  readonly body: string;
  readonly bodyTruncated: boolean;
}

/** What follows from a review; compared with what was saved, it tells what is due. */
interface ReviewDue {
  readonly selection: SettleSelection;
  readonly check: CheckedReview;
  readonly summarySignature: string;
  readonly reviewSignature: string;
  readonly summarySaved: boolean;
  readonly reviewSaved: boolean;
  readonly pending: number;
}

const sorted = (chosen: ReadonlySet<number>) => [...chosen].sort((one, other) => one - other);

export function dueOf(
  review: SettleReview,
  { body, bodyTruncated }: SettleBody,
  saveSummary: boolean,
): ReviewDue {
  const { result, sel, growth, done } = review;
  const planningIdx = review.reviewInSummary ? review.planningIdx : new Set<number>();
  const selection = { ...sel, planningIdx, growth, saveSummary };
  const check = selectedPlanningReview(result, review.planningIdx, body, bodyTruncated);
  const summarySignature = JSON.stringify([
    ...[result, growth, sorted(planningIdx)],
    ...[sel.newIdx, sel.opIdx, sel.thrillIdx].map(sorted),
  ]);
  const reviewSignature = JSON.stringify(check.items);
  const summarySaved = review.savedSummary === summarySignature;
  const reviewSaved = review.savedReview === reviewSignature;
  const state = { summarySaved, reviewSaved, reviewCount: check.items.length };
  const pending = pendingSettleCount(result, selection, done, state);
  return { selection, check, summarySignature, reviewSignature, summarySaved, reviewSaved, pending };
}

/** Why a comparison with the plan cannot be confirmed; null when it can. */
export function reviewItemError(
  { planningReview, chapter }: SettleResult,
  index: number,
  { body, bodyTruncated }: SettleBody,
  chapterNo: number,
  isAdopted: boolean,
): string | null {
  const error = reviewEvidenceError(planningReview[index]!, body, bodyTruncated);
  if (error) return error;
  if (!isAdopted) return '本章规划尚未采用';
  return chapter !== null && chapter !== chapterNo ? '结果章号与当前章不同' : null;
}
