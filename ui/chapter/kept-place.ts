import { type RefObject, useEffect, useLayoutEffect } from 'react';
import { fieldsOf } from '../../common/values';
import { readStored, writeStored } from '../state/storage';
import { scrollerOf } from './steady-line';

interface Place {
  readonly start: number;
  readonly end: number;
  readonly scrollTop: number;
}

/** The chapter that was open when the window was closed, with its place. */
const LAST_KEY = 'nimbra.cw.lastPlace';

function readLast(): readonly (readonly [string, Place])[] {
  try {
    const { chapterKey, ...place } = fieldsOf(JSON.parse(readStored(LAST_KEY) ?? ''));
    const isPlace = [place.start, place.end, place.scrollTop].every(Number.isFinite);
    return typeof chapterKey === 'string' && isPlace ? [[chapterKey, place as never]] : [];
  } catch {
    return [];
  }
}

/** Where each chapter was left, for as long as the window is open. */
const places = new Map<string, Place>(readLast());

/** Whoever looks something up in another chapter comes back to the line that was left. */
export function useKeptPlace(
  field: RefObject<HTMLTextAreaElement | null>,
  chapterKey: string,
  isShown: boolean,
): void {
  useLayoutEffect(() => {
    const keep = () => {
      const text = field.current;
      const view = text && scrollerOf(text);
      // A hidden page stands nowhere.
      if (!view || view.clientHeight === 0) return;
      const { selectionStart: start, selectionEnd: end } = text;
      const place = { start, end, scrollTop: view.scrollTop };
      places.set(chapterKey, place);
      // Whoever has forgotten overnight what was selected would write over it.
      writeStored(LAST_KEY, JSON.stringify({ chapterKey, ...place, start: end }));
    };
    window.addEventListener('pagehide', keep);
    return () => {
      window.removeEventListener('pagehide', keep);
      keep();
    };
  }, [field, chapterKey]);
  useEffect(() => {
    const place = places.get(chapterKey);
    const text = field.current;
    const view = text && scrollerOf(text);
    if (!isShown || !place || !view) return;
    text.setSelectionRange(place.start, place.end);
    view.scrollTop = place.scrollTop;
  }, [field, chapterKey, isShown]);
}
