/** Lays a book's hooks on one axis of chapters. */

import type { HookDto } from '../../common/records/hooks';
import type { StaleLevel } from '../book/hook-stats';
import { stalenessSince } from './hook-ledger';

const MAX_LANES = 14;
/**
 * Keeps a short book from being stretched: with the furthest chapter at 3, the axis still covers
 * 10 chapters and the margin.
 */
const MIN_AXIS = 10;
/** Room behind the last chapter. */
const MARGIN = 1.06;
/** The line of a hook that has just begun is still seen. */
const MIN_LINE = 0.008;

type LaneLook = 'done' | 'off' | StaleLevel;

/** Places are shares of the axis. */
interface Lane {
  readonly id: string;
  readonly title: string;
  readonly start: number;
  readonly length: number;
  readonly due: number | null;
  readonly overdue: boolean;
  readonly resolved: boolean;
  readonly look: LaneLook;
  readonly tip: string;
}

export interface Timeline {
  readonly lanes: readonly Lane[];
  readonly ticks: readonly { readonly chapter: number; readonly at: number }[];
  /** Where the book stands; null while that is not known. */
  readonly now: number | null;
  /** Hooks that found no room. */
  readonly more: number;
}

type Planted = HookDto & { readonly plantedChapter: number };

/**
 * Decides who gets a lane when room is short: planted hooks first, then resolved ones, then every
 * other status with rank 2.
 */
const RANK: Readonly<Partial<Record<HookDto['status'], number>>> = { planted: 0, resolved: 1 };
const rankOf = ({ status }: HookDto) => RANK[status] ?? 2;

function endOf(hook: Planted, currentChapter: number): number {
  const start = hook.plantedChapter;
  if (hook.status === 'resolved') return hook.resolvedChapter ?? start;
  // An open hook reaches to the current chapter, but not back before its own start. While the
  // chapter is unknown it gets two chapters: planted in 3, it ends at 5.
  return currentChapter > 0 ? Math.max(start, currentChapter) : start + 2;
}

function laneOf(hook: Planted, currentChapter: number, place: (chapter: number) => number): Lane {
  const { id, title, status, plantedChapter: start, dueChapter: due = null, resolvedChapter } = hook;
  const end = endOf(hook, currentChapter);
  const stale = status === 'planted' ? stalenessSince(start, currentChapter) : null;
  const resolved = status === 'resolved';
  // The due chapter itself is still in time: due in 8, a planted hook is overdue from chapter 9
  // on.
  const overdue = status === 'planted' && due !== null && end > due;
  const tip = [
    title,
    `埋于第 ${start} 章`,
    resolved ? `已回收于第 ${resolvedChapter ?? '?'} 章` : stale && `已悬置 ${stale.chapters} 章`,
    due !== null && `计划第 ${due} 章回收${overdue ? '（已逾期）' : ''}`,
  ];
  return {
    id,
    title,
    start: place(start),
    length: Math.max(MIN_LINE, place(end - start)),
    due: due === null ? null : place(due),
    overdue,
    resolved,
    look: resolved ? 'done' : status === 'abandoned' ? 'off' : (stale?.level ?? 'ok'),
    tip: tip.filter(Boolean).join(' · '),
  };
}

/** Null when no hook has a chapter in which it was planted. */
export function layTimeline(hooks: readonly HookDto[], currentChapter: number): Timeline | null {
  // The filter makes a new array, so sorting it leaves the caller's list alone. Hooks without a
  // planted chapter count neither as lanes nor in `more`.
  const placed = hooks
    .filter((hook): hook is Planted => hook.plantedChapter != null)
    .sort((a, b) => rankOf(a) - rankOf(b) || a.plantedChapter - b.plantedChapter);
  if (placed.length === 0) return null;
  const shown = placed.slice(0, MAX_LANES);
  // Hooks without a lane do not stretch the axis. A missing chapter counts as 0, which cannot
  // raise the maximum.
  const chapters = shown.flatMap(({ plantedChapter, resolvedChapter, dueChapter }) => [
    plantedChapter,
    resolvedChapter ?? 0,
    dueChapter ?? 0,
  ]);
  const axis = Math.max(currentChapter, MIN_AXIS, ...chapters) * MARGIN;
  const place = (chapter: number) => chapter / axis;
  // Steps are multiples of 10, or 1 on a short axis. With the furthest chapter at 40 the axis is
  // 42.4, the step 10 and the ticks 0 to 40; at 10 the axis is 10.6, the rounding gives 0 and the
  // step becomes 1.
  const step = Math.round(axis / 50) * 10 || 1;
  return {
    lanes: shown.map((hook) => laneOf(hook, currentChapter, place)),
    ticks: Array.from({ length: Math.floor(axis / step) + 1 }, (_, index) => ({
      chapter: index * step,
      at: place(index * step),
    })),
    now: currentChapter > 0 ? place(currentChapter) : null,
    more: placed.length - shown.length,
  };
}
