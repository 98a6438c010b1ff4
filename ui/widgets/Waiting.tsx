import type { ReactNode } from 'react';
import { Spinner } from './Spinner';
import styles from './Waiting.module.css';

interface WaitingProps {
  /** Buttons at the end. */
  actions?: ReactNode;
  children: ReactNode;
}

/** Something is being done, by the assistant as a rule; the author can go on meanwhile. */
export const Waiting = ({ actions, children }: WaitingProps) => (
  <div className={styles.waiting} role="status">
    <Spinner />
    <p>{children}</p>
    {actions}
  </div>
);
