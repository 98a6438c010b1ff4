import { useEffect, useState } from 'react';

/** The current time, which ticks while `active` and then stands still. */
export function useNow(active: boolean, stepMs = 1000): number {
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    if (!active) return;
    setNow(Date.now());
    const timer = setInterval(() => setNow(Date.now()), stepMs);
    return () => clearInterval(timer);
  }, [active, stepMs]);
  return now;
}
