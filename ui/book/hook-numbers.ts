/** Lets the ledger of hooks follow chapters that got other numbers. */

import type { HookDto, HookPatch } from '../../common/records/hooks';
import type { ChapterMoves } from '../../common/records/sync';

type Places = ChapterMoves['places'];

/** Where each number has gone through all these moves. */
export function numbersAfter(steps: readonly Places[]): ReadonlyMap<number, number> {
  const places = new Map<string, string>();
  for (const step of steps) {
    const goals = new Map(step);
    const carried = new Set<string>();
    for (const [origin, place] of places) {
      const goal = goals.get(place);
      if (goal === undefined) continue;
      places.set(origin, goal);
      carried.add(place);
    }
    for (const [from, to] of step) if (!carried.has(from) && !places.has(from)) places.set(from, to);
  }
  const numbers = [...places].map(([from, to]) => [Number(from), Number(to)] as const);
  return new Map(numbers.filter(([from, to]) => from !== to && from > 0 && to > 0));
}

/** What an open hook has to say otherwise then; null when that is nothing. */
export function renumberedHook(
  { status, plantedChapter, lastAdvancedChapter, notes }: HookDto,
  numbers: ReadonlyMap<number, number>,
  pathOf: (chapter: number) => string | undefined,
): HookPatch | null {
  if (status !== 'planted') return null;
  const planted = numbers.get(plantedChapter ?? 0);
  const advanced = numbers.get(lastAdvancedChapter ?? 0);
  const told = notes?.replace(
    /^第 (\d+) 章(?=推进|结算时|顺延)/gm,
    (_, chapter: string) => `第 ${numbers.get(Number(chapter)) ?? chapter} 章`,
  );
  const plantedPath = planted === undefined ? undefined : pathOf(planted);
  const patch: HookPatch = {
    ...(planted !== undefined && { plantedChapter: planted }),
    ...(plantedPath !== undefined && { plantedPath }),
    ...(advanced !== undefined && { lastAdvancedChapter: advanced }),
    ...(told !== (notes ?? undefined) && { notes: told }),
  };
  return Object.keys(patch).length > 0 ? patch : null;
}
