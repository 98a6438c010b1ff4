import { useEffect, useRef } from 'react';
import { useApp } from './app-store';

/** Runs whenever this tab comes to the front again; being there from the start is no return. */
export function useOnReturn(tabKey: string, run: () => void): void {
  const isInFront = useApp(({ activeTab }) => activeTab === tabKey);
  const was = useRef(isInFront);
  const latest = useRef(run);
  useEffect(() => {
    latest.current = run;
  });
  useEffect(() => {
    if (isInFront && !was.current) latest.current();
    was.current = isInFront;
  }, [isInFront]);
}
