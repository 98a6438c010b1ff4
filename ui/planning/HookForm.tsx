import { HOOK_KIND_LABEL, HOOK_KINDS } from '../book/plan-rows';
import { Seg } from '../widgets/Seg';
import { SelectPopover } from '../widgets/SelectPopover';
import { TextArea } from '../widgets/TextArea';
import { TextField } from '../widgets/TextField';
import { ChapterInput } from './ChapterInput';
import styles from './HookForm.module.css';
import type { HookFields } from './hook-ledger';

const KINDS = HOOK_KINDS.map((value) => ({ value, label: HOOK_KIND_LABEL[value] }));
const PRIORITIES = [
  { value: 1, label: '高优先级' },
  { value: 2, label: '中优先级' },
  { value: 3, label: '低优先级' },
] as const;

interface HookFormProps {
  draft: HookFields;
  onChange: (draft: HookFields) => void;
  /** 0: not known. */
  currentChapter: number;
  disabled?: boolean;
  autoFocus?: boolean;
}

export function HookForm({ draft, onChange, currentChapter, disabled, autoFocus }: HookFormProps) {
  const patch = (fields: Partial<HookFields>) => onChange({ ...draft, ...fields });
  return (
    <fieldset className={styles.form} disabled={disabled}>
      <TextField
        aria-label="伏笔名"
        placeholder="伏笔名（如：姜黎的玉佩来历）"
        autoFocus={autoFocus}
        value={draft.title}
        onChange={(title) => patch({ title })}
      />
      <TextArea
        aria-label="具体描述"
        placeholder="具体描述：埋的是什么、怎么埋的、打算怎么收（可空）"
        rows={2}
        value={draft.detail}
        onChange={(detail) => patch({ detail })}
      />
      <div className={styles.line}>
        <SelectPopover
          label="伏笔类型"
          value={draft.kind}
          options={KINDS}
          onChange={(kind) => patch({ kind })}
        />
        <Seg
          label="优先级"
          value={draft.priority}
          options={PRIORITIES}
          onChange={(priority) => patch({ priority })}
        />
        <TextField
          aria-label="读者问题"
          placeholder="读者问题：读者在好奇什么？"
          className={styles.question}
          value={draft.readerQuestion}
          onChange={(readerQuestion) => patch({ readerQuestion })}
        />
      </div>
      <div className={styles.line}>
        埋于第
        <ChapterInput
          label="埋于第几章"
          placeholder={currentChapter > 0 ? String(currentChapter) : '?'}
          value={draft.plantedChapter}
          onChange={(plantedChapter) => patch({ plantedChapter })}
        />
        章<span className={styles.gap}>计划第</span>
        <ChapterInput
          label="计划第几章回收"
          value={draft.dueChapter}
          onChange={(dueChapter) => patch({ dueChapter })}
        />
        章回收
      </div>
    </fieldset>
  );
}
