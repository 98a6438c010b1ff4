import { useState } from 'react';
import { Chip, ChipGroup } from '../widgets/Chip';
import { isEnterSubmit } from '../widgets/keys';
import { TextArea } from '../widgets/TextArea';
import { TextField } from '../widgets/TextField';
import { FIELD_LABEL } from './blueprint';
import { type Choice, lengthOf } from './checks';
import styles from './FieldCard.module.css';
import { Options } from './FieldView';
import { LIMITS } from './field-texts';
import type { EditedField } from './use-blueprint-editor';

interface FieldDraftProps {
  edited: EditedField;
  onChange: (edited: EditedField) => void;
}

/** A field while its author types it. */
export function FieldDraft({ edited, onChange }: FieldDraftProps) {
  switch (edited.key) {
    case 'titles':
      return (
        <OptionDraft
          label="改这个书名"
          value={edited.value}
          onChange={(value) => onChange({ ...edited, value })}
        />
      );
    case 'style': {
      const { value } = edited;
      return (
        <div className={styles.inputs}>
          <OptionDraft
            label="改这个文风"
            value={value}
            onChange={(choice) => onChange({ ...edited, value: { ...value, ...choice } })}
          />
          <TextArea
            label="改理由"
            value={value.reason}
            onChange={(reason) => onChange({ ...edited, value: { ...value, reason } })}
          />
        </div>
      );
    }
    case 'conflict': {
      const { value } = edited;
      const layer = (key: keyof typeof value, label: string) => (
        <TextArea
          label={label}
          autoFocus={key === 'surface'}
          value={value[key]}
          onChange={(text) => onChange({ ...edited, value: { ...value, [key]: text } })}
        />
      );
      return (
        <div className={styles.inputs}>
          {layer('surface', '表层')}
          {layer('middle', '中层')}
          {layer('core', '核心')}
        </div>
      );
    }
    case 'hooks': {
      const { value } = edited;
      const change = (patch: Partial<typeof value>) => onChange({ ...edited, value: { ...value, ...patch } });
      return (
        <div className={styles.inputs}>
          <TextArea label="爽点循环" autoFocus value={value.loop} onChange={(loop) => change({ loop })} />
          <TextArea label="开篇钩子" value={value.opening} onChange={(opening) => change({ opening })} />
          <TextArea
            label="期待钩子（一行一条）"
            value={value.expect.join('\n')}
            onChange={(text) => change({ expect: text.split('\n') })}
          />
        </div>
      );
    }
    case 'banned':
      return <WordsDraft words={edited.value} onChange={(value) => onChange({ ...edited, value })} />;
    case 'villains':
    case 'antiTropes':
      return (
        <TextArea
          label="一行一条"
          autoFocus
          rows={4}
          value={edited.value.join('\n')}
          onChange={(text) => onChange({ ...edited, value: text.split('\n') })}
        />
      );
    default: {
      const { key, value } = edited;
      const count = `${lengthOf(value)} / ${LIMITS[key]} 字`;
      const isLong = lengthOf(value) > LIMITS[key];
      return (
        <TextArea
          aria-label={FIELD_LABEL[key]}
          autoFocus
          rows={key === 'synopsis' ? 6 : 4}
          error={isLong ? count : undefined}
          hint={count}
          value={value}
          onChange={(text) => onChange({ ...edited, value: text })}
        />
      );
    }
  }
}

interface OptionDraftProps {
  label: string;
  value: Choice;
  onChange: (value: Choice) => void;
}

function OptionDraft({ label, value, onChange }: OptionDraftProps) {
  const { options, chosen } = value;
  return (
    <div className={styles.inputs}>
      <Options label="候选" choice={value} onChoose={(at) => onChange({ options, chosen: at })} />
      <TextField
        label={label}
        autoFocus
        value={options[chosen] ?? ''}
        onChange={(text) => onChange({ options: options.with(chosen, text), chosen })}
      />
    </div>
  );
}

interface WordsDraftProps {
  words: readonly string[];
  onChange: (words: readonly string[]) => void;
}

function WordsDraft({ words, onChange }: WordsDraftProps) {
  /** The last word is still in the field: it counts, Enter or not. */
  const [isTyping, setTyping] = useState(false);
  const added = isTyping ? words.slice(0, -1) : words;
  return (
    <div className={styles.inputs}>
      <ChipGroup label="禁词">
        {added.map((word, at) => (
          <Chip
            // biome-ignore lint/suspicious/noArrayIndexKey: until it is saved, a word may stand twice.
            key={at}
            aria-label={`移除禁词 ${word}`}
            onClick={() => onChange(words.toSpliced(at, 1))}
          >
            {word} ×
          </Chip>
        ))}
      </ChipGroup>
      <TextField
        label="添加禁词（回车添加）"
        autoFocus
        value={isTyping ? words.at(-1)! : ''}
        onChange={(word) => {
          setTyping(word !== '');
          onChange(word === '' ? added : [...added, word]);
        }}
        onKeyDown={(event) => {
          if (isEnterSubmit(event) && words.at(-1)?.trim()) setTyping(false);
        }}
      />
    </div>
  );
}
