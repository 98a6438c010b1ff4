import { Button } from '../widgets/Button';
import { TextArea } from '../widgets/TextArea';
import { lengthOf } from './checks';
import styles from './FieldCard.module.css';
import { RawResult } from './RawResult';
import { RoundStatus } from './RoundStatus';
import type { BlueprintEditing } from './use-blueprint-editor';

const NOTE_CHARS = 200;

interface RedoFormProps {
  ws: string;
  isRunning: boolean;
  editing: BlueprintEditing;
}

/** What the author wants otherwise, for the assistant that writes the field anew. */
export function RedoForm({ ws, isRunning, editing }: RedoFormProps) {
  const { round, redo } = editing;
  if (isRunning || !redo) {
    return (
      <div className={styles.form}>
        <div className={styles.buttons}>
          <RoundStatus ws={ws} text={round.status} canStop={round.canStop} />
        </div>
      </div>
    );
  }
  const { note, message, raw } = redo;
  const isLong = lengthOf(note) > NOTE_CHARS;
  return (
    <div className={styles.form}>
      <TextArea
        label="想怎么改（可不填）"
        rows={2}
        autoFocus
        error={isLong ? '意见不超过 200 字' : undefined}
        value={note}
        onChange={editing.setNote}
      />
      <RawResult
        error={message}
        raw={raw}
        lead={message}
        maxRows={10}
        disabled={isLong || round.isActive}
        onRetry={editing.redoOne}
      />
      <div className={styles.buttons}>
        <Button onClick={editing.closeRedo}>取消</Button>
        <Button variant="primary" disabled={isLong || round.isActive} onClick={editing.redoOne}>
          重做这一项
        </Button>
      </div>
    </div>
  );
}
