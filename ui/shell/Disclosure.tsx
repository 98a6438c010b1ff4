import type { ReactNode } from 'react';
import styles from './Disclosure.module.css';
import { IconChevronRight } from './icons';

/** Details that most people need not see: closed at first. */
export const Disclosure = ({ summary, children }: { summary: ReactNode; children: ReactNode }) => (
  <details className={styles.details}>
    <summary className={styles.summary}>
      <IconChevronRight size={14} />
      <span>{summary}</span>
    </summary>
    <div className={styles.body}>{children}</div>
  </details>
);
