/** Small pieces that the regions of the workbench share. */

import type { ReactNode } from 'react';
import { IconAlert } from '../shell/icons';
import { Spinner } from '../shell/Spinner';
import styles from './parts.module.css';

/** A name and what belongs to it. */
export const Line = ({ label, children }: { label: string; children: ReactNode }) => (
  <div className={styles.line}>
    <b className={styles.label}>{label}</b>
    <div className={styles.value}>{children}</div>
  </div>
);

interface NoteProps {
  tone?: 'warn' | 'danger' | 'ok';
  /** Read out at once. */
  isUrgent?: boolean;
  /** Stands at the end. */
  action?: ReactNode;
  children: ReactNode;
}

export const Note = ({ tone, isUrgent, action, children }: NoteProps) => (
  <div className={styles.note} data-tone={tone} role={isUrgent ? 'alert' : undefined}>
    {(tone === 'warn' || tone === 'danger') && <IconAlert size={15} />}
    <p>{children}</p>
    {action}
  </div>
);

/** Takes the place of a hand-off's button while its result is awaited. */
export const Waiting = ({ actions, children }: { actions: ReactNode; children: ReactNode }) => (
  <div className={styles.waiting} role="status">
    <Spinner />
    <p>{children}</p>
    <span>{actions}</span>
  </div>
);
