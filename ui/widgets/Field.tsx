import type { ReactNode } from 'react';
import styles from './Field.module.css';

interface FieldProps {
  /** Id of the control inside; its note carries the id `${id}-note`. */
  id: string;
  label?: ReactNode;
  hint?: ReactNode;
  error?: string;
  className?: string;
  children: ReactNode;
}

/** The hint of a text field. A text that fills its room says so: the browser drops what goes beyond it unseen. */
export const hintOf = (hint: ReactNode, text: string, maxLength: number | undefined): ReactNode =>
  maxLength === undefined || text.length < maxLength ? (
    hint
  ) : (
    <>
      {hint}
      {hint && ' · '}最多 {maxLength} 字
    </>
  );

/** A control with its name above and a hint or an error below. */
export function Field({ id, label, hint, error, className = '', children }: FieldProps) {
  const note = error || hint;
  return (
    <div className={`${styles.field} ${className}`}>
      {label && (
        <label htmlFor={id} className={styles.label}>
          {label}
        </label>
      )}
      {children}
      {note && (
        <p id={`${id}-note`} className={error ? styles.error : styles.hint}>
          {note}
        </p>
      )}
    </div>
  );
}
