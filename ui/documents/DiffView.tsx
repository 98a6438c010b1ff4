import { DiffLines } from '../widgets/DiffLines';
import styles from './DiffView.module.css';
import { diffLines, diffStat } from './proposals';

interface DiffViewProps {
  text: string;
  title?: string;
}

/** One unified diff. */
export function DiffView({ text, title = '统一差异（unified diff）' }: DiffViewProps) {
  const { add, del } = diffStat(text);
  return (
    <figure className={styles.diff}>
      <figcaption>
        {title} <ins>+{add}</ins> <del>−{del}</del>
      </figcaption>
      <DiffLines lines={diffLines(text)} className={styles.lines} />
    </figure>
  );
}

/** How many lines a change adds and removes. */
export const LineCounts = ({ added, removed }: { added: number; removed: number }) => (
  <span className={styles.counts}>
    <ins>+{added}</ins> <del>−{removed}</del>
  </span>
);
