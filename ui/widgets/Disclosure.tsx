import type { ReactNode } from 'react';
import styles from './Disclosure.module.css';
import { IconChevronRight } from './icons';

interface DisclosureProps {
  summary: ReactNode;
  /** Changing it opens or closes the details; in between the user decides. */
  open?: boolean;
  onToggle?: (open: boolean) => void;
  children: ReactNode;
}

/** Details that most people need not see: closed at first. */
export const Disclosure = ({ summary, open, onToggle, children }: DisclosureProps) => (
  <details
    className={styles.details}
    open={open}
    onToggle={onToggle && (({ currentTarget }) => onToggle(currentTarget.open))}
  >
    <summary className={styles.summary}>
      <IconChevronRight size={14} />
      <span>{summary}</span>
    </summary>
    <div className={styles.body}>{children}</div>
  </details>
);
