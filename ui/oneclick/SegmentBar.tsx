import styles from './SegmentBar.module.css';

interface SegmentBarProps {
  /** One for each piece of work, in order. */
  states: readonly string[];
  label?: string;
  stateWord?: string;
}

const LOOK: Readonly<Record<string, string>> = {
  done: 'done',
  skipped: 'done',
  running: 'active',
  failed: 'stopped',
};

/** How far a chain of work has come, piece by piece. */
export const SegmentBar = ({ states, label, stateWord }: SegmentBarProps) => (
  <div>
    <div className={styles.track} aria-hidden>
      {states.map((state, at) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a segment is its place.
        <i key={at} data-state={LOOK[state] ?? 'pending'} />
      ))}
    </div>
    {(label || stateWord) && (
      <p className={styles.label}>
        {label} {stateWord && <b>{stateWord}</b>}
      </p>
    )}
  </div>
);
