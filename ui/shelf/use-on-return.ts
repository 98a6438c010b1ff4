import { useEffect, useRef } from 'react';
import { useApp } from '../state/app-store';

/** Runs whenever the dashboard comes to the front again; being there from the start is no return. */
export function useOnReturn(run: () => void): void {
  const isInFront = useApp(({ activeTab }) => activeTab === 'dashboard');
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
