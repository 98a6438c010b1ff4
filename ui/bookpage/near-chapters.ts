/** Where planned chapters stand, seen from the one that is being written. */

import type { ChapterOutline } from '../book/outline';

export type Position = '正在写' | '已经写过' | '还没到' | '暂时无法判断';

interface OpenRange {
  readonly from: number | null;
  readonly to: number | null;
}

export function positionOf({ from, to }: OpenRange, current: number | undefined): Position {
  if (current === undefined) return '暂时无法判断';
  if (from !== null && current >= from && (to === null || current <= to)) return '正在写';
  return to !== null && current > to ? '已经写过' : '还没到';
}

const BEFORE = 5;
const AFTER = 30;

export const nearOutlines = (
  outlines: readonly ChapterOutline[],
  current: number | undefined,
): readonly ChapterOutline[] =>
  current === undefined
    ? outlines
    : outlines.filter(({ ch }) => ch >= current - BEFORE && ch <= current + AFTER);
