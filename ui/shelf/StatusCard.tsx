import type { ReactNode } from 'react';
import styles from './StatusCard.module.css';

interface StatusCardProps {
  title: string;
  /** The figure that sums it up. */
  count: string;
  children: ReactNode;
}

/** One ledger of the story status. */
export const StatusCard = ({ title, count, children }: StatusCardProps) => (
  <section className={styles.card}>
    <header>
      <h3>{title}</h3>
      <span className={styles.count}>{count}</span>
    </header>
    {children}
  </section>
);

interface RowProps {
  name: string;
  children: ReactNode;
}

/** One thing of a ledger, with where it stands in the book. */
export const Row = ({ name, children }: RowProps) => (
  <li className={styles.row}>
    <b title={name}>{name}</b>
    <span className={styles.where}>{children}</span>
  </li>
);
