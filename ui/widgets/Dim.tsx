import type { ReactNode } from 'react';
import styles from './Dim.module.css';

/** Words beside the matter: a hint, a source, or why there is nothing to see. */
export const Dim = ({ children, role }: { children: ReactNode; role?: 'status' }) => (
  <p role={role} className={styles.dim}>
    {children}
  </p>
);
