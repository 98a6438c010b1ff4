import type { ReactNode } from 'react';
import styles from './EmptyState.module.css';
import { IconAlert, IconCloud } from './icons';
import { Spinner } from './Spinner';

interface EmptyStateProps {
  /** Why there is nothing to show. "failed" and "offline" are read out at once. */
  kind?: 'empty' | 'loading' | 'failed' | 'offline';
  title: string;
  /** What to do next. */
  children?: ReactNode;
  /** The button that does it. */
  action?: ReactNode;
  /** Picture of an empty state. */
  icon?: ReactNode;
}

/** What a page or a panel shows in place of its content. */
export function EmptyState({ kind = 'empty', title, children, action, icon }: EmptyStateProps) {
  const trouble = kind === 'failed' || kind === 'offline';
  const picture = {
    empty: icon,
    loading: <Spinner size={22} />,
    failed: <IconAlert size={22} />,
    offline: <IconCloud size={22} />,
  }[kind];
  return (
    <div className={`${styles.state} ${styles[kind]}`} role={trouble ? 'alert' : 'status'}>
      {picture && <span className={styles.picture}>{picture}</span>}
      <p className={styles.title}>{title}</p>
      {children && <div className={styles.text}>{children}</div>}
      {action && <div className={styles.action}>{action}</div>}
    </div>
  );
}
