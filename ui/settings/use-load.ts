import { useCallback, useEffect, useRef, useState } from 'react';
import { useReadAgain } from '../state/back-online';
import { latest } from '../state/latest';

interface Loaded<T> {
  /** The last answer; it stays while a later load runs or fails. */
  readonly data: T | null;
  readonly error: unknown;
  readonly loading: boolean;
}

/** What a card reads when it comes on screen. Only the newest load counts. */
export function useLoad<T>(read: () => Promise<T>) {
  const [state, setState] = useState<Loaded<T>>({ data: null, error: null, loading: true });
  const first = useRef(read);
  const ask = useRef(latest());
  const reload = useCallback(async () => {
    const isCurrent = ask.current();
    setState(({ data }) => ({ data, error: null, loading: true }));
    const next = await first.current().then(
      (data) => () => ({ data, error: null, loading: false }),
      (error: unknown) => (before: Loaded<T>) => ({ data: before.data, error, loading: false }),
    );
    if (isCurrent()) setState(next);
  }, []);
  useEffect(() => {
    void reload();
    return () => {
      ask.current();
    };
  }, [reload]);
  useReadAgain(state.error !== null, reload);
  return { ...state, reload };
}
