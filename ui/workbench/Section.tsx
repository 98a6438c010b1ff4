import { type ReactNode, useId } from 'react';
import styles from './Loop.module.css';
import { sectionId } from './sections';

const MARKS = ['①', '②', '③', '④', '⑤'];

interface SectionProps {
  /** From 0. */
  step: number;
  title: string;
  hint?: ReactNode;
  /** Beside the heading. */
  actions?: ReactNode;
  children: ReactNode;
}

/** One step of the loop. */
export function Section({ step, title, hint, actions, children }: SectionProps) {
  const id = useId();
  return (
    <section id={sectionId(step)} className={styles.section} tabIndex={-1} aria-labelledby={id}>
      <header className={styles.head}>
        <h2 id={id}>
          {MARKS[step]} {title}
        </h2>
        {hint && <p>{hint}</p>}
        {actions && <span className={styles.actions}>{actions}</span>}
      </header>
      {children}
    </section>
  );
}
