/** The tension of a book's settled chapters as a curve. */

import type { TensionPoint } from '../book/storyline';

export type Band = 'low' | 'mid' | 'high';

/** From the calmest up, with the scores that they span. */
const BANDS: readonly { readonly band: Band; readonly from: number; readonly to: number }[] = [
  { band: 'low', from: 0, to: 3.5 },
  { band: 'mid', from: 3.5, to: 7 },
  { band: 'high', from: 7, to: 10 },
];

const TOP_SCORE = 10;
const MAX_TICKS = 6;
export const WINDOW = 60;
/** The newest chapters, where the curve is only a part of the screen. */
export const SHORT_WINDOW = 20;

interface Box {
  readonly w: number;
  readonly h: number;
  readonly pad: number;
}

export interface TensionDot extends Omit<TensionPoint, 'score'> {
  readonly score: number;
  readonly band: Band;
  readonly x: number;
  readonly y: number;
}

interface TensionGeometry {
  /** Paths; where a chapter has no score the line breaks. */
  readonly segments: readonly string[];
  readonly dots: readonly TensionDot[];
  readonly bands: readonly { readonly band: Band; readonly y: number; readonly h: number }[];
  readonly ticks: readonly { readonly ch: number; readonly x: number }[];
}

const toTenth = (value: number) => Math.round(value * 10) / 10;
const bandOf = (score: number): Band => BANDS.findLast(({ from }) => score >= from)?.band ?? 'low';
const inOrder = (points: readonly TensionPoint[]) => points.toSorted((a, b) => a.ch - b.ch);
const isScored = (point: TensionPoint): point is TensionPoint & { score: number } => point.score !== null;

export const scoreY = (score: number, { h, pad }: Omit<Box, 'w'>): number =>
  toTenth(pad + (1 - score / TOP_SCORE) * (h - 2 * pad));

export function tensionGeometry(
  points: readonly TensionPoint[],
  box: Box,
  windowSize = WINDOW,
): TensionGeometry {
  const kept = inOrder(points).slice(-windowSize);
  if (kept.length === 0) return { segments: [], dots: [], bands: [], ticks: [] };
  const { w, pad } = box;
  const [min, max] = [kept[0]!.ch, kept.at(-1)!.ch];
  const x = (ch: number) => toTenth(max === min ? w / 2 : pad + ((ch - min) / (max - min)) * (w - 2 * pad));

  const runs: TensionDot[][] = [[]];
  for (const point of kept) {
    if (isScored(point)) {
      const { score } = point;
      runs.at(-1)!.push({ ...point, band: bandOf(score), x: x(point.ch), y: scoreY(score, box) });
    } else runs.push([]);
  }
  const tickAt =
    kept.length <= MAX_TICKS
      ? kept.keys()
      : Array.from({ length: MAX_TICKS }, (_, i) => Math.round((i * (kept.length - 1)) / (MAX_TICKS - 1)));
  return {
    segments: runs
      .filter(({ length }) => length > 1)
      .map((run) => run.map((dot, index) => `${index === 0 ? 'M' : 'L'}${dot.x},${dot.y}`).join(' ')),
    dots: runs.flat(),
    bands: BANDS.map(({ band, from, to }) => {
      const y = scoreY(to, box);
      return { band, y, h: toTenth(scoreY(from, box) - y) };
    }),
    ticks: [...tickAt].map((at) => ({ ch: kept[at]!.ch, x: x(kept[at]!.ch) })),
  };
}

interface TensionSummary {
  readonly latest: { readonly ch: number; readonly score: number } | null;
  /** Of the last ten chapters with a score. */
  readonly avg10: number | null;
}

export function tensionSummary(points: readonly TensionPoint[]): TensionSummary {
  const lastTen = inOrder(points).filter(isScored).slice(-10);
  const latest = lastTen.at(-1);
  if (!latest) return { latest: null, avg10: null };
  const sum = lastTen.reduce((total, { score }) => total + score, 0);
  return { latest: { ch: latest.ch, score: latest.score }, avg10: toTenth(sum / lastTen.length) };
}

/** A curve needs two scores. */
export const hasCurve = (points: readonly TensionPoint[]): boolean => points.filter(isScored).length >= 2;
