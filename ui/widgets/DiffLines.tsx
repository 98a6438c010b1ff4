import styles from './DiffLines.module.css';

export interface DiffLine {
  readonly kind: 'd-hunk' | 'd-add' | 'd-del' | 'd-ctx';
  readonly text: string;
}

interface DiffLinesProps {
  lines: readonly DiffLine[];
  className?: string;
}

/** The lines of a difference, coloured by what becomes of them. */
export const DiffLines = ({ lines, className = '' }: DiffLinesProps) => (
  <div className={`${styles.lines} ${className}`}>
    {lines.map(({ kind, text }, at) => (
      // biome-ignore lint/suspicious/noArrayIndexKey: the lines of a diff never move.
      <div key={at} className={styles[kind]}>
        {text || ' '}
      </div>
    ))}
  </div>
);
