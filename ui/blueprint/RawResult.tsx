import { Button } from '../widgets/Button';
import { intoView } from '../widgets/into-view';
import { TextArea } from '../widgets/TextArea';
import styles from './RawResult.module.css';

interface RawResultProps {
  error: string;
  /** What the assistant wrote; empty when nothing came. */
  raw: string;
  /** Before the raw text. */
  lead?: string;
  retryLabel?: string;
  disabled: boolean;
  maxRows?: number;
  onRetry: () => void;
}

/** What went wrong. What the assistant wrote is not lost with it. */
export function RawResult(props: RawResultProps) {
  const { error, raw, lead, retryLabel = '让它重做', disabled, maxRows = 20, onRetry } = props;
  if (!error) return null;
  if (!raw) {
    return (
      <p key={error} ref={intoView} role="alert" className={styles.error}>
        {error}
      </p>
    );
  }
  return (
    <div className={styles.result}>
      <p key={error} ref={intoView} role="alert" className={styles.error}>
        {lead ?? `助手写的结果读不出来：${error}。下面是原文，可以复制走。`}
      </p>
      <TextArea
        aria-label="助手写的原文"
        readOnly
        className={styles.raw}
        rows={Math.min(maxRows, Math.max(3, raw.split('\n').length))}
        value={raw}
        onChange={() => {}}
      />
      <Button disabled={disabled} onClick={onRetry}>
        {retryLabel}
      </Button>
    </div>
  );
}
