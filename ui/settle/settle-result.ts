/** Reads an assistant's settlement back, and decides what a waiting screen does with it. */

import { isOutdatedPending, OUTDATED_PENDING_MESSAGE } from '../../common/chapter-review';
import { messageOf } from '../../common/errors';
import { extractAgentJson } from '../book/agent-json';
import type { GrowthLadder } from '../book/growth-ladder';
import {
  filterSettleGrowth,
  type HookNames,
  knownOps,
  normalizeSettle,
  type SettleResult,
} from '../book/settlement';

export type ParsedSettle =
  | {
      readonly ok: true;
      readonly result: SettleResult;
      /** Stages that the growth ladder does not know were left out. */
      readonly dropped: boolean;
    }
  | { readonly ok: false; readonly error: string };

/** Never throws. */
export function parseSettleRaw(raw: string, ladder: GrowthLadder | null): ParsedSettle {
  if (isOutdatedPending(raw)) return { ok: false, error: OUTDATED_PENDING_MESSAGE };
  try {
    return { ok: true, ...filterSettleGrowth(normalizeSettle(extractAgentJson(raw)), ladder) };
  } catch (error) {
    return { ok: false, error: messageOf(error) || '解析失败' };
  }
}

export function settleResultHasContent(result: SettleResult): boolean {
  const { upsert, mention, newHookCandidates, canonUpdates, thrills, planningReview } = result;
  const lists = [upsert, mention, newHookCandidates, canonUpdates, thrills, planningReview];
  return (
    result.summary.trim() !== '' ||
    [...lists, result.characterStates, result.openLoops].some((list) => list.length > 0) ||
    [result.progress, result.mood, result.growth].some((part) => part !== null)
  );
}

/** What keeps an assistant's text from being a settlement; null when it is one. */
export function settleUnusable(text: string, ladder: GrowthLadder | null): string | null {
  const parsed = parseSettleRaw(text, ladder);
  if (!parsed.ok) return parsed.error;
  return settleResultHasContent(parsed.result)
    ? null
    : '结果里没有认出任何结算内容（至少要有 summary 或 hookOps）';
}

/** What keeps a result from being applied without its author looking at it. */
export function settleProblems(result: SettleResult, chapterNo: number, hooks: HookNames['hooks']): string[] {
  const { chapter, summary, upsert } = result;
  const known = knownOps(result, hooks);
  const lost = upsert.filter((_, index) => !known.has(index));
  const names = lost.slice(0, 3).map(({ hookId, hookTitle }) => hookId || hookTitle);
  return [
    ...(chapter !== null && chapter !== chapterNo
      ? [`结算结果标的是第 ${chapter} 章，不是第 ${chapterNo} 章`]
      : []),
    ...(summary.trim() === '' ? ['结算结果里没有本章摘要（下一章会少这一章的前情）'] : []),
    ...(lost.length > 0
      ? [`${lost.length} 条伏笔操作在台账里对不上：${names.join('、')}${lost.length > 3 ? ' 等' : ''}`]
      : []),
  ];
}
