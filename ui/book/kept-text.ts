/** A text that its author changes, until it is saved or thrown away on purpose. */

import { useState } from 'react';
import { textFingerprint } from '../../common/text';
import { fieldsOf, textOf } from '../../common/values';
import { keepUnsaved, type Place, placeOf, readUnsaved } from '../state/unsaved';

/** What a field shows when it is opened. */
interface Opened {
  readonly text: string;
  /** What was typed to another version of the text. It stands beside the field until its author decides. */
  readonly aside: string;
}

const asideOf = (place: Place) => `${place}/aside` as Place;

const textAt = (place: Place): string => textOf(fieldsOf(readUnsaved(place)).text);

/** Keeps a text beside a field until its author decides; an empty text clears the place. */
export const keepAside = (place: Place, text: string): void => keepText(asideOf(place), text);

/** Adds a text to what stands beside a field; answers all that stands there now. */
export function addAside(place: Place, text: string): string {
  const aside = textAt(asideOf(place));
  if (aside.includes(text)) return aside;
  const both = [aside, text].filter(Boolean).join('\n\n');
  keepAside(place, both);
  return both;
}

const NOTHING: Opened = { text: '', aside: '' };

export const forgetText = (place: Place): void => keepUnsaved(place, undefined);

/** Keeps what was typed over `original`; a text that is the original again needs no keeping. */
export const keepText = (place: Place, text: string, original = ''): void =>
  keepUnsaved(place, text === original ? undefined : { text, base: textFingerprint(original) });

/** Takes up what was typed at a place whose saved text is `original` now. */
export function openText(place: Place, original = ''): Opened {
  const { text, base } = fieldsOf(readUnsaved(place));
  const aside = textAt(asideOf(place));
  if (typeof text !== 'string') return { text: original, aside };
  if (base === undefined || base === textFingerprint(original)) return { text, aside };
  forgetText(place);
  return { text: original, aside: text === original ? aside : addAside(place, text) };
}

export type KeptText = ReturnType<typeof useKeptText>;

/**
 * The text of a field. What is typed outlives the field, its page and a power cut, until it is saved or forgotten.
 * `original` is the saved text; null while it is being read.
 */
export function useKeptText(book: string | null, name: string, original: string | null = '') {
  const place = placeOf(book, name);
  const openHere = () => ({ place, original, ...(original === null ? NOTHING : openText(place, original)) });
  const [field, setField] = useState(openHere);
  const isOther = field.place !== place || field.original !== original;
  const shown = isOther ? openHere() : field;
  if (isOther) setField(shown);

  const set = (text: string) => {
    keepText(place, text, original ?? '');
    setField((now) => ({ ...now, text }));
  };
  return {
    text: shown.text,
    isChanged: shown.text !== (original ?? ''),
    set,
    /** It was saved, or given up: only the field still shows it. */
    forget: () => forgetText(place),
    aside: shown.aside,
    /** Changes places with the text that stands aside. */
    takeAside() {
      const own = shown.text === original ? '' : shown.text;
      keepAside(place, own);
      set(shown.aside);
      setField((now) => ({ ...now, aside: own }));
    },
    dropAside() {
      keepAside(place, '');
      setField((now) => ({ ...now, aside: '' }));
    },
  };
}
