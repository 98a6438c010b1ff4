import { Chip, ChipGroup } from '../widgets/Chip';
import { type Blueprint, FIELD_LABEL, type FieldKey } from './blueprint';
import type { Choice } from './checks';
import styles from './FieldCard.module.css';

interface FieldViewProps {
  blueprint: Blueprint;
  fieldKey: FieldKey;
  disabled: boolean;
  /** Takes another option of a field that has several. */
  onChoose: (option: number) => void;
}

export function FieldView({ blueprint: { fields }, fieldKey, disabled, onChoose }: FieldViewProps) {
  const options = (choice: Choice) => (
    <Options label={FIELD_LABEL[fieldKey]} choice={choice} disabled={disabled} onChoose={onChoose} />
  );
  switch (fieldKey) {
    case 'titles':
      return options(fields.titles.value);
    case 'style':
      return (
        <>
          {options(fields.style.value)}
          <p className={styles.reason}>选它的理由：{fields.style.value.reason}</p>
        </>
      );
    case 'conflict': {
      const { surface, middle, core } = fields.conflict.value;
      return <Layers rows={{ 表层: surface, 中层: middle, 核心: core }} />;
    }
    case 'hooks': {
      const { loop, opening, expect } = fields.hooks.value;
      return <Layers rows={{ 爽点循环: loop, 开篇钩子: opening, 期待钩子: expect.join('、') }} />;
    }
    case 'villains':
    case 'antiTropes':
    case 'banned':
      return <p className={styles.text}>{fields[fieldKey].value.join('、') || '无'}</p>;
    default:
      return <p className={styles.text}>{fields[fieldKey].value}</p>;
  }
}

interface OptionsProps {
  label: string;
  choice: Choice;
  disabled?: boolean;
  onChoose: (option: number) => void;
}

export const Options = ({ label, choice, disabled, onChoose }: OptionsProps) => (
  <ChipGroup label={label}>
    {choice.options.map((option, at) => (
      <Chip
        // biome-ignore lint/suspicious/noArrayIndexKey: options are known by their place, and may say the same.
        key={at}
        pressed={at === choice.chosen}
        disabled={disabled}
        onClick={() => onChoose(at)}
      >
        {option}
      </Chip>
    ))}
  </ChipGroup>
);

const Layers = ({ rows }: { rows: Readonly<Record<string, string>> }) => (
  <div className={styles.layers}>
    {Object.entries(rows).map(([name, text]) => (
      <p key={name}>
        <b>{name}：</b>
        {text}
      </p>
    ))}
  </div>
);
