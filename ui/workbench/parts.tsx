/** Small pieces that the regions of the workbench share. */

import type { ReactNode } from 'react';
import styles from './parts.module.css';

/** A name and what belongs to it. */
export const Line = ({ label, children }: { label: string; children: ReactNode }) => (
  <div className={styles.line}>
    <b className={styles.label}>{label}</b>
    <div className={styles.value}>{children}</div>
  </div>
);
