import { useEffect, useRef, useState } from 'react';

/** True for a moment after each call: "copied". */
export function useFlash(ms: number): readonly [on: boolean, flash: () => void] {
  const [on, setOn] = useState(false);
  const timer = useRef(0);
  useEffect(() => () => window.clearTimeout(timer.current), []);
  const flash = () => {
    window.clearTimeout(timer.current);
    setOn(true);
    timer.current = window.setTimeout(() => setOn(false), ms);
  };
  return [on, flash];
}
