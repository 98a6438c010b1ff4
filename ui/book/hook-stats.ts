/** Which foreshadowing of a book is due, and which the reader may have forgotten. */

import type { HookDto } from '../../common/records/hooks';

export type LedgerHook = Pick<
  HookDto,
  | 'id'
  | 'title'
  | 'status'
  | 'plantedChapter'
  | 'dueChapter'
  | 'resolvedChapter'
  | 'priority'
  | 'lastAdvancedChapter'
>;

export interface HookAttention {
  readonly hook: LedgerHook;
  readonly reason: 'overdue' | 'stale';
  /** Chapters past the due one, or since it was last touched. */
  readonly chapters: number;
}

export interface HookStats {
  /** Without those that are only planned. */
  readonly total: number;
  readonly planned: number;
  readonly planted: number;
  readonly resolved: number;
  readonly abandoned: number;
  /** The most urgent first. */
  readonly attention: readonly HookAttention[];
  /** Due in the next chapter. */
  readonly dueNext: readonly LedgerHook[];
  /** The newest first, at most 5. */
  readonly recentResolved: readonly LedgerHook[];
}

/** Chapters since a hook was last touched. */
export const STALE_WARN = 8;
export const STALE_DANGER = 20;

export type StaleLevel = 'ok' | 'warn' | 'danger';

export const staleLevel = (chapters: number): StaleLevel =>
  chapters >= STALE_DANGER ? 'danger' : chapters >= STALE_WARN ? 'warn' : 'ok';

function attentionOf(hook: LedgerHook, currentChapter: number): HookAttention[] {
  const { dueChapter, lastAdvancedChapter, plantedChapter } = hook;
  if (dueChapter != null && currentChapter > dueChapter) {
    return [{ hook, reason: 'overdue', chapters: currentChapter - dueChapter }];
  }
  const touched = lastAdvancedChapter ?? plantedChapter;
  if (touched == null || currentChapter === 0) return [];
  const chapters = currentChapter - touched;
  return staleLevel(chapters) === 'danger' ? [{ hook, reason: 'stale', chapters }] : [];
}

const URGENCY = { overdue: 0, stale: 1 } as const;
const priorityOf = ({ hook }: HookAttention) => hook.priority ?? 2;

const byUrgency = (a: HookAttention, b: HookAttention) =>
  URGENCY[a.reason] - URGENCY[b.reason] || priorityOf(a) - priorityOf(b) || b.chapters - a.chapters;

export function computeHookStats(hooks: readonly LedgerHook[], currentChapter: number): HookStats {
  const of = (status: LedgerHook['status']) => hooks.filter((hook) => hook.status === status);
  const planned = of('planned').length;
  const planted = of('planted');
  const resolved = of('resolved');
  return {
    total: hooks.length - planned,
    planned,
    planted: planted.length,
    resolved: resolved.length,
    abandoned: of('abandoned').length,
    attention: planted.flatMap((hook) => attentionOf(hook, currentChapter)).sort(byUrgency),
    dueNext: planted.filter(({ dueChapter }) => dueChapter === currentChapter + 1),
    recentResolved: resolved.sort((a, b) => (b.resolvedChapter ?? 0) - (a.resolvedChapter ?? 0)).slice(0, 5),
  };
}
