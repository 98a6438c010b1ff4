import { useCallback, useState } from 'react';
import { readStored, writeStored } from '../shell/storage';

/** A text under way: it outlives its field, its page and a restart. */
export function useKeptText(key: string): readonly [text: string, set: (text: string) => void] {
  const [text, setText] = useState(() => readStored(key) ?? '');
  const set = useCallback(
    (next: string) => {
      setText(next);
      writeStored(key, next || null);
    },
    [key],
  );
  return [text, set];
}
