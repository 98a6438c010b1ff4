import { type RefObject, useEffect, useLayoutEffect } from 'react';
import { scrollerOf } from './steady-line';

interface Place {
  readonly start: number;
  readonly end: number;
  readonly scrollTop: number;
}

/** Where each chapter was left, for as long as the window is open. */
const places = new Map<string, Place>();

/** Whoever looks something up in another chapter comes back to the line that was left. */
export function useKeptPlace(
  field: RefObject<HTMLTextAreaElement | null>,
  chapterKey: string,
  isShown: boolean,
): void {
  useLayoutEffect(
    () => () => {
      const text = field.current;
      const view = text && scrollerOf(text);
      // A hidden page stands nowhere.
      if (!view || view.clientHeight === 0) return;
      const { selectionStart: start, selectionEnd: end } = text;
      places.set(chapterKey, { start, end, scrollTop: view.scrollTop });
    },
    [field, chapterKey],
  );
  useEffect(() => {
    const place = places.get(chapterKey);
    const text = field.current;
    const view = text && scrollerOf(text);
    if (!isShown || !place || !view) return;
    text.setSelectionRange(place.start, place.end);
    view.scrollTop = place.scrollTop;
  }, [field, chapterKey, isShown]);
}
