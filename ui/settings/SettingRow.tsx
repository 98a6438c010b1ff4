import type { ReactNode } from 'react';
import styles from './SettingRow.module.css';

interface SettingRowProps {
  title?: ReactNode;
  hint?: ReactNode;
  /** What the row is set with. */
  children?: ReactNode;
  /** A question or a list that belongs to the row. */
  below?: ReactNode;
}

/** One setting, or one thing of a list: its name and what it means, and beside them what can be done. */
export const SettingRow = ({ title, hint, children, below }: SettingRowProps) => (
  <div className={styles.row}>
    <div className={styles.line}>
      {(title || hint) && (
        <div className={styles.text}>
          {title && <div className={styles.title}>{title}</div>}
          {hint && <div className={styles.hint}>{hint}</div>}
        </div>
      )}
      {children && <div className={styles.control}>{children}</div>}
    </div>
    {below}
  </div>
);
