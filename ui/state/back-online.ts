import { useEffect, useRef } from 'react';
import { useApp } from './app-store';

/** Tells each time that the connection to the service is back. Answers the operation that ends it. */
export const onBackOnline = (then: () => void): (() => void) =>
  useApp.subscribe(({ wsState }, before) => {
    if (wsState === 'online' && before.wsState !== 'online') then();
  });

/** Reads again what could not be read, as soon as the connection to the service is back. */
export function useReadAgain(failed: boolean, read: () => unknown): void {
  const latest = useRef(read);
  useEffect(() => {
    latest.current = read;
  });
  useEffect(() => (failed ? onBackOnline(() => void latest.current()) : undefined), [failed]);
}
