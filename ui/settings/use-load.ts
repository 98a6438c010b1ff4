import { useCallback, useEffect, useRef, useState } from 'react';

interface Loaded<T> {
  /** The last answer; it stays while a later load runs or fails. */
  readonly data: T | null;
  readonly error: unknown;
  readonly loading: boolean;
}

/** What a card reads when it comes on screen. Only the newest load counts. */
export function useLoad<T>(read: () => Promise<T>) {
  const [state, setState] = useState<Loaded<T>>({ data: null, error: null, loading: true });
  const latest = useRef(read);
  const turn = useRef(0);
  const reload = useCallback(async () => {
    turn.current += 1;
    const own = turn.current;
    setState(({ data }) => ({ data, error: null, loading: true }));
    const next = await latest.current().then(
      (data) => () => ({ data, error: null, loading: false }),
      (error: unknown) => (before: Loaded<T>) => ({ data: before.data, error, loading: false }),
    );
    if (own === turn.current) setState(next);
  }, []);
  useEffect(() => {
    void reload();
    return () => {
      turn.current += 1;
    };
  }, [reload]);
  return { ...state, reload };
}
