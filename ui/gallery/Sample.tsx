import type { ReactNode } from 'react';
import { Card } from '../widgets/Card';
import styles from './Gallery.module.css';

export const Section = ({ title, children }: { title: string; children: ReactNode }) => (
  <section className={styles.section}>
    <h2>{title}</h2>
    <div className={styles.samples}>{children}</div>
  </section>
);

interface SampleProps {
  /** The component's name. */
  title: string;
  wide?: boolean;
  stack?: boolean;
  children: ReactNode;
}

export const Sample = ({ title, wide, stack, children }: SampleProps) => (
  <Card title={title} className={`${styles.sample} ${wide ? styles.wide : ''}`}>
    <div className={stack ? styles.stack : styles.row}>{children}</div>
  </Card>
);
