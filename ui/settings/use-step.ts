import { useRef, useState } from 'react';
import { useApp } from '../state/app-store';

/**
 * One step at a time: while a step runs, another one is dropped. `running` names it; a failure becomes
 * the common toast unless the owner says otherwise.
 */
export function useStep(onError: (error: unknown) => void = useApp.getState().handleError) {
  const [running, setRunning] = useState<string | null>(null);
  const busy = useRef(false);
  const run = async (name: string, work: () => Promise<void>): Promise<void> => {
    if (busy.current) return;
    busy.current = true;
    setRunning(name);
    try {
      await work();
    } catch (error) {
      onError(error);
    } finally {
      busy.current = false;
      setRunning(null);
    }
  };
  return { running, run };
}
