import { DiffLines } from '../widgets/DiffLines';
import { Note } from '../widgets/Note';
import styles from './DiffView.module.css';
import { diffLines, diffStat, OUTDATED_TEXT } from './proposals';
import type { OpenDiff } from './use-proposals';

interface DiffViewProps {
  text: string;
  title?: string;
}

/** One unified diff. */
function DiffView({ text, title = '统一差异（unified diff）' }: DiffViewProps) {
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

/** What a proposal would change, once that was read. */
export function ProposalDiff({ diff, stale }: OpenDiff) {
  if (diff === null) return <p>读取差异…</p>;
  return (
    <>
      {stale && <Note>{OUTDATED_TEXT}</Note>}
      <DiffView text={diff} />
    </>
  );
}

/** How many lines a change adds and removes. */
export const LineCounts = ({ added, removed }: { added: number; removed: number }) => (
  <span className={styles.counts}>
    <ins>+{added}</ins> <del>−{removed}</del>
  </span>
);
