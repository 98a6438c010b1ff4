import type { ReactNode } from 'react';
import styles from './Checkbox.module.css';
import type { EntryProps } from './VirtualEntries';

interface CheckboxProps {
  checked: boolean;
  onChange: (checked: boolean) => void;
  disabled?: boolean;
  /** Accessible name, where the text beside it says too little. */
  label?: string;
  /** For one that is an entry of a list. */
  entry?: EntryProps;
  /** What it says when it is on. */
  children: ReactNode;
}

export const Checkbox = ({ checked, onChange, disabled = false, label, entry, children }: CheckboxProps) => (
  <label className={styles.row}>
    <input
      {...entry}
      type="checkbox"
      className={styles.box}
      checked={checked}
      // The arrow keys lead to each entry, also to one that stays as it is.
      disabled={disabled && !entry}
      aria-disabled={disabled}
      aria-label={label}
      onChange={(event) => !disabled && onChange(event.target.checked)}
    />
    <span>{children}</span>
  </label>
);
