import type { RouteHint } from '../state/app-store-tabs';

/** The chapter that another page asks this one to open; null for a hint that is not meant for it. */
export function hintedChapter(hint: RouteHint | null, bookId: string | undefined): number | null {
  if (hint?.route !== 'chapter' || (hint.bookId ?? undefined) !== bookId) return null;
  const chapter = /^chapter:(\d+)$/.exec(hint.mode)?.[1];
  return chapter === undefined ? null : Number(chapter);
}
