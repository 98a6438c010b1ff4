import type { ReactNode } from 'react';
import styles from './Checkbox.module.css';

interface CheckboxProps {
  checked: boolean;
  onChange: (checked: boolean) => void;
  disabled?: boolean;
  /** Accessible name, where the text beside it says too little. */
  label?: string;
  /** What it says when it is on. */
  children: ReactNode;
}

export const Checkbox = ({ checked, onChange, disabled, label, children }: CheckboxProps) => (
  <label className={styles.row}>
    <input
      type="checkbox"
      className={styles.box}
      checked={checked}
      disabled={disabled}
      aria-label={label}
      onChange={(event) => onChange(event.target.checked)}
    />
    <span>{children}</span>
  </label>
);
