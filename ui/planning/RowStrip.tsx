import { useId } from 'react';
import { Button } from '../widgets/Button';
import { TextField } from '../widgets/TextField';
import styles from './HookLedger.module.css';
import { ACTS, type RowAct } from './row-act';

interface RowStripProps {
  act: RowAct;
  /** Of the hook. */
  title: string;
  busy: boolean;
  onChange: (text: string) => void;
  onSubmit: () => void;
  onCancel: () => void;
}

/** Asks at a hook's row for what a step needs to know. */
export function RowStrip({ act, title, busy, onChange, onSubmit, onCancel }: RowStripProps) {
  const id = useId();
  const { name, confirm, label } = ACTS[act.kind];
  const isDelete = act.kind === 'delete';
  return (
    <form
      className={styles.strip}
      data-danger={isDelete || undefined}
      aria-label={name}
      onSubmit={(event) => {
        event.preventDefault();
        if (!busy) onSubmit();
      }}
    >
      {label ? (
        <>
          <label htmlFor={id}>{label}</label>
          <TextField
            id={id}
            className={styles.word}
            {...(act.kind === 'resolve' ? { type: 'number', min: 1 } : {})}
            autoFocus
            value={act.text}
            onChange={onChange}
          />
        </>
      ) : (
        <p>删除伏笔「{title}」？这条记录会从台账里移除，无法恢复。</p>
      )}
      <span className={styles.actions}>
        {/* Enter must not delete at once. */}
        <Button size="sm" autoFocus={isDelete} onClick={onCancel}>
          取消
        </Button>
        <Button size="sm" type="submit" variant={isDelete ? 'danger' : 'primary'} disabled={busy}>
          {confirm}
        </Button>
      </span>
    </form>
  );
}
