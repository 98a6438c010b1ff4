import type { ReactNode } from 'react';
import styles from './Chip.module.css';

interface ChipProps {
  /** Absent: it is no choice, and a press does something at once. */
  pressed?: boolean;
  'aria-label'?: string;
  onClick: () => void;
  disabled?: boolean;
  /** Tooltip. */
  title?: string;
  children: ReactNode;
}

/** One of several small choices that are on or off. */
export const Chip = ({ pressed, children, ...rest }: ChipProps) => (
  <button type="button" className={styles.chip} aria-pressed={pressed} {...rest}>
    {children}
  </button>
);

export const ChipGroup = ({ label, children }: { label: string; children: ReactNode }) => (
  // biome-ignore lint/a11y/useSemanticElements: a group of buttons, not of fields.
  <div role="group" aria-label={label} className={styles.group}>
    {children}
  </div>
);
