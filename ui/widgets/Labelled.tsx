import type { ReactNode } from 'react';
import styles from './Labelled.module.css';

interface LabelledProps {
  label: ReactNode;
  hint?: ReactNode;
  children: ReactNode;
}

/** Choices or parts that are no single field, with their name above and a hint below. */
export const Labelled = ({ label, hint, children }: LabelledProps) => (
  <div className={styles.part}>
    <b className={styles.label}>{label}</b>
    {children}
    {hint && <p className={styles.hint}>{hint}</p>}
  </div>
);
