import { useState } from 'react';
import { readStored, writeStored } from './storage';

/** A text under way: it outlives its field, its page and a restart, until it is done with. */
export function useKeptText(key: string) {
  const [text, setText] = useState(() => readStored(key) ?? '');
  return {
    text,
    set(next: string) {
      setText(next);
      writeStored(key, next || null);
    },
    /** It has found its place: only the field still shows it. */
    done: () => writeStored(key, null),
  };
}
