import type { ReactNode } from 'react';
import { Checkbox } from '../widgets/Checkbox';
import styles from './ReviewParts.module.css';

interface ReviewGroupProps {
  title: string;
  /** What ticking means here. */
  note?: ReactNode;
  /** Shown when there is nothing to tick. */
  empty?: string;
  children?: ReactNode;
}

/** The items of one kind in a settlement. */
export const ReviewGroup = ({ title, note, empty, children }: ReviewGroupProps) => (
  <section className={styles.group} aria-label={title}>
    <header>
      <h3>{title}</h3>
      {note && <p>{note}</p>}
    </header>
    {empty ? <p className={styles.empty}>{empty}</p> : children}
  </section>
);

interface ReviewItemProps {
  checked: boolean;
  disabled?: boolean;
  onToggle: () => void;
  title: ReactNode;
  /** States and labels at the end of the line. */
  tags?: ReactNode;
  children?: ReactNode;
}

/** One claim of the assistant that the author lets into the book or not. */
export const ReviewItem = ({ checked, disabled, onToggle, title, tags, children }: ReviewItemProps) => (
  <div className={styles.item} data-off={!checked || undefined}>
    <Checkbox checked={checked} disabled={disabled} onChange={onToggle}>
      <span className={styles.title}>{title}</span>
      {children && <span className={styles.detail}>{children}</span>}
    </Checkbox>
    {tags && <span className={styles.tags}>{tags}</span>}
  </div>
);
