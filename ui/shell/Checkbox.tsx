import type { ReactNode } from 'react';
import styles from './Checkbox.module.css';

interface CheckboxProps {
  checked: boolean;
  onChange: (checked: boolean) => void;
  disabled?: boolean;
  /** What it says when it is on. */
  children: ReactNode;
}

export const Checkbox = ({ checked, onChange, disabled, children }: CheckboxProps) => (
  <label className={styles.row}>
    <input
      type="checkbox"
      className={styles.box}
      checked={checked}
      disabled={disabled}
      onChange={(event) => onChange(event.target.checked)}
    />
    <span>{children}</span>
  </label>
);
