import type { ReactNode } from 'react';
import styles from './Badge.module.css';

interface BadgeProps {
  /** What the state means for the user; neutral when absent. */
  tone?: 'accent' | 'ok' | 'warn' | 'danger';
  icon?: ReactNode;
  /** Tooltip. */
  title?: string;
  children: ReactNode;
}

/** A short state or count beside a name. */
export const Badge = ({ tone, icon, title, children }: BadgeProps) => (
  <span className={`${styles.badge} ${tone ? styles[tone] : ''}`} title={title}>
    {icon}
    {children}
  </span>
);
