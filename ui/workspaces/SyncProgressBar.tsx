import type { SyncReport } from '../state/sync-state';
import { Progress } from '../widgets/Progress';
import styles from './SyncProgressBar.module.css';
import { syncProgressOf } from './sync-progress';

interface SyncProgressBarProps {
  snap: SyncReport | null | undefined;
  /** On a card. */
  compact?: boolean;
}

/** How far the catalogue of a bound folder has got; nothing while it is at rest. */
export function SyncProgressBar({ snap, compact = false }: SyncProgressBarProps) {
  const progress = syncProgressOf(snap);
  if (!progress) return null;
  const { percent, parts, file } = progress;
  return (
    <div className={styles.progress} data-compact={compact}>
      <Progress label={parts[0]!} value={percent === null ? undefined : percent / 100} />
      <p className={styles.text}>
        {parts.map((part) => (
          <span key={part}>{part}</span>
        ))}
        {file && (
          <span className={styles.file} title={file}>
            {file}
          </span>
        )}
      </p>
    </div>
  );
}
