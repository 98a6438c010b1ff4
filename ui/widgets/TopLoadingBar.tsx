import { useEffect, useState } from 'react';
import { onPendingInvokeChange } from '../state/request';
import styles from './TopLoadingBar.module.css';

/** Most requests answer sooner, and then nothing flickers. */
const DELAY_MS = 120;

/** Says along the window's top edge that it waits for the core. */
export function TopLoadingBar() {
  const [shown, setShown] = useState(false);

  useEffect(() => {
    let delay: number | undefined;
    const stop = () => {
      window.clearTimeout(delay);
      delay = undefined;
    };
    const unsubscribe = onPendingInvokeChange((count) => {
      if (count === 0) {
        stop();
        setShown(false);
      } else {
        delay ??= window.setTimeout(() => setShown(true), DELAY_MS);
      }
    });
    return () => {
      unsubscribe();
      stop();
    };
  }, []);

  return shown && <div className={styles.bar} role="progressbar" aria-label="处理中" />;
}
