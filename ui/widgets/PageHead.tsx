import type { ReactNode } from 'react';
import styles from './PageHead.module.css';

interface PageHeadProps {
  title: string;
  icon?: ReactNode;
  /** What the page is for, or how things stand on it. */
  note?: ReactNode;
  className?: string;
  /** What can be done with the page as a whole. */
  children?: ReactNode;
}

/** The head of a page: its name, a line about it, and its controls. */
export const PageHead = ({ title, icon, note, className = '', children }: PageHeadProps) => (
  <header className={`${styles.head} ${className}`}>
    {icon}
    <div className={styles.words}>
      <h1>{title}</h1>
      {note && <p>{note}</p>}
    </div>
    {children}
  </header>
);
