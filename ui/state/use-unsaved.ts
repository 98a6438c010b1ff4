import { useState } from 'react';
import { keepUnsaved, placeOf, readUnsaved } from './unsaved';

/**
 * A state that holds what is typed: it outlives its field, its page and a power cut. `blank` stands for nothing
 * typed, so that setting it after a save lets go of what was kept.
 */
export function useUnsaved<Value>(
  book: string | null,
  name: string,
  blank: Value,
): readonly [Value, (value: Value) => void] {
  const place = placeOf(book, name);
  const openHere = () => ({ place, value: (readUnsaved(place) as Value | undefined) ?? blank });
  const [field, setField] = useState(openHere);
  const shown = field.place === place ? field : openHere();
  if (shown !== field) setField(shown);
  const set = (value: Value) => {
    const isBlank = JSON.stringify(value) === JSON.stringify(blank);
    keepUnsaved(place, isBlank ? undefined : value);
    setField({ place, value });
  };
  return [shown.value, set];
}
