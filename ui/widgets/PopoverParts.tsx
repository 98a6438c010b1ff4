import type { ReactNode } from 'react';
import { IconCheck } from './icons';
import styles from './PopoverParts.module.css';

/** The head of a popover: what is being chosen. */
export const PopoverHead = ({ title, hint }: { title: string; hint?: string }) => (
  <div className={styles.head}>
    <b>{title}</b>
    {hint && <p>{hint}</p>}
  </div>
);

/** The list of a popover; it scrolls while head and foot stay. */
export const OptionList = ({ label, children }: { label: string; children: ReactNode }) => (
  <div role="listbox" aria-label={label} className={styles.list}>
    {children}
  </div>
);

interface OptionProps {
  selected?: boolean;
  disabled?: boolean;
  title?: string;
  /** Shown at the start. */
  icon?: ReactNode;
  /** Further lines under the first. */
  sub?: ReactNode;
  onPick?: () => void;
  children: ReactNode;
}

export const Option = ({
  selected = false,
  disabled = false,
  title,
  icon,
  sub,
  onPick,
  children,
}: OptionProps) => (
  <button
    type="button"
    role="option"
    aria-selected={selected}
    aria-disabled={disabled || undefined}
    tabIndex={selected ? 0 : -1}
    title={title}
    className={styles.option}
    onClick={disabled ? undefined : onPick}
  >
    {icon}
    <span className={styles.text}>
      <span className={styles.label}>{children}</span>
      {sub && <span className={styles.sub}>{sub}</span>}
    </span>
    {selected && <IconCheck size={15} className={styles.mark} />}
  </button>
);

/** The foot of a popover: a remark, and a way to where the choices are managed. */
export const PopoverFoot = ({ note, link, onLink }: { note: string; link: string; onLink: () => void }) => (
  <div className={styles.foot}>
    <span>{note}</span>
    <button type="button" className={styles.link} onClick={onLink}>
      {link}
    </button>
  </div>
);

export const PopoverNote = ({ children }: { children: ReactNode }) => (
  <p className={styles.note}>{children}</p>
);
