import { Button } from '../widgets/Button';
import { type Blueprint, FIELD_LABEL, type FieldKey } from './blueprint';
import styles from './FieldCard.module.css';
import { FieldDraft } from './FieldDraft';
import { FieldView } from './FieldView';
import { OriginBadge } from './OriginBadge';
import { RedoForm } from './RedoForm';
import type { BlueprintEditing } from './use-blueprint-editor';

interface FieldCardProps {
  ws: string;
  blueprint: Blueprint;
  fieldKey: FieldKey;
  editing: BlueprintEditing;
}

/** One field: read, typed, or redone by the assistant. Only one at a time is anything but read. */
export function FieldCard({ ws, blueprint, fieldKey, editing }: FieldCardProps) {
  const { round, edited, saving, cardError, redo, activeRedo } = editing;
  const label = FIELD_LABEL[fieldKey];
  const isEdited = edited?.key === fieldKey;
  const isRedoOpen = (activeRedo ?? redo?.key) === fieldKey;
  const isOtherOpen = (edited !== null && !isEdited) || (redo !== null && redo.key !== fieldKey);
  const disabled = round.isActive || saving || isOtherOpen;

  function choose(chosen: number) {
    if (fieldKey === 'titles') void editing.save('titles', { ...blueprint.fields.titles.value, chosen });
    if (fieldKey === 'style') void editing.save('style', { ...blueprint.fields.style.value, chosen });
  }
  return (
    <section className={styles.card} aria-label={label}>
      <header>
        <h4>{label}</h4>
        <OriginBadge origin={blueprint.fields[fieldKey].origin} />
        {!isEdited && !isRedoOpen && (
          <div className={styles.actions}>
            <Button size="sm" variant="ghost" disabled={disabled} onClick={() => editing.openRedo(fieldKey)}>
              按我的意见重做
            </Button>
            <Button size="sm" variant="ghost" disabled={disabled} onClick={() => editing.edit(fieldKey)}>
              编辑
            </Button>
          </div>
        )}
      </header>
      {isEdited ? (
        <FieldDraft edited={edited} onChange={editing.change} />
      ) : (
        <FieldView blueprint={blueprint} fieldKey={fieldKey} disabled={disabled} onChoose={choose} />
      )}
      {cardError?.key === fieldKey && (
        <p role="alert" className={styles.error}>
          {cardError.message}
        </p>
      )}
      {isEdited && (
        <div className={styles.buttons}>
          <Button disabled={disabled} onClick={editing.cancelEdit}>
            取消
          </Button>
          <Button
            variant="primary"
            busy={saving}
            disabled={disabled}
            onClick={() => void editing.save(edited.key, edited.value)}
          >
            保存
          </Button>
        </div>
      )}
      {isRedoOpen && <RedoForm ws={ws} isRunning={activeRedo === fieldKey} editing={editing} />}
    </section>
  );
}
