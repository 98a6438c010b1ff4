import { type ReactNode, useId } from 'react';
import styles from './Card.module.css';

interface CardProps {
  title?: string;
  /** One line under the title. */
  hint?: ReactNode;
  /** At the end of the title's row. */
  actions?: ReactNode;
  className?: string;
  children?: ReactNode;
}

/** A group of things that belong together on a page. */
export function Card({ title, hint, actions, className = '', children }: CardProps) {
  const id = useId();
  return (
    <section className={`${styles.card} ${className}`} aria-labelledby={title && id}>
      {title && (
        <header className={styles.head}>
          <div className={styles.titles}>
            <h3 id={id}>{title}</h3>
            {hint && <p>{hint}</p>}
          </div>
          {actions}
        </header>
      )}
      {children}
    </section>
  );
}
