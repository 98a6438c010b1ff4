import { useState } from 'react';
import type { NodeEntry } from '../../common/records/node';
import { Button } from '../widgets/Button';
import { Dialog } from '../widgets/Dialog';
import { TextField } from '../widgets/TextField';
import styles from './BatchDeleteConfirmModal.module.css';
import { BATCH_DELETE_RISK_THRESHOLD, isBatchConfirmed } from './batch-delete';

interface BatchDeleteConfirmModalProps {
  items: readonly Pick<NodeEntry, 'id' | 'path'>[];
  /** What becomes of the files. */
  warning: string;
  busy: boolean;
  onCancel: () => void;
  onConfirm: () => void;
}

export function BatchDeleteConfirmModal({
  items,
  warning,
  busy,
  onCancel,
  onConfirm,
}: BatchDeleteConfirmModalProps) {
  const [typed, setTyped] = useState('');
  const count = items.length;
  return (
    <Dialog
      title={`批量删除 ${count} 项`}
      role="alertdialog"
      dismissible={!busy}
      onClose={onCancel}
      footer={
        <>
          <Button disabled={busy} autoFocus={count <= BATCH_DELETE_RISK_THRESHOLD} onClick={onCancel}>
            取消
          </Button>
          <Button variant="danger" busy={busy} disabled={!isBatchConfirmed(count, typed)} onClick={onConfirm}>
            {busy ? '删除中…' : `确认删除 ${count} 项`}
          </Button>
        </>
      }
    >
      <p>{warning}</p>
      <ul className={styles.paths}>
        {items.map(({ id, path }) => (
          <li key={id}>{path}</li>
        ))}
      </ul>
      {count > BATCH_DELETE_RISK_THRESHOLD && (
        <TextField
          label={`删除数量超过 ${BATCH_DELETE_RISK_THRESHOLD} 项，请输入数字「${count}」以确认：`}
          placeholder={String(count)}
          inputMode="numeric"
          value={typed}
          disabled={busy}
          autoFocus
          onChange={setTyped}
        />
      )}
    </Dialog>
  );
}
