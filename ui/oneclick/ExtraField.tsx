import { usePlanPresets } from '../library/plan-presets';
import { extrasFor } from '../library/preset-library';
import { toast } from '../state/app-store';
import { PresetTextPicker } from '../widgets/PresetTextPicker';
import { TextArea } from '../widgets/TextArea';
import { TextLink } from '../widgets/TextLink';
import { appendExtra, EXTRA_MAX } from './drafts';
import styles from './SetupForm.module.css';

interface ExtraFieldProps {
  label: string;
  placeholder: string;
  /** Ready-made wishes for authors who do not know what to ask for. */
  hints?: readonly string[];
  genre?: string;
  value: string;
  disabled: boolean;
  onChange: (extra: string) => void;
}

/** What else the author asks of every step. */
export function ExtraField({
  label,
  placeholder,
  hints = [],
  genre,
  value,
  disabled,
  onChange,
}: ExtraFieldProps) {
  const library = usePlanPresets();
  const add = (text: string) => onChange(appendExtra(value, text));
  const extras = extrasFor(library, genre, 'oneclick');
  return (
    <div className={styles.field}>
      <TextArea
        label={label}
        rows={2}
        maxLength={EXTRA_MAX}
        placeholder={placeholder}
        value={value}
        disabled={disabled}
        onChange={onChange}
      />
      {hints.length > 0 && (
        <p className={styles.hints}>
          不知道写什么？点一句常用的直接带上：
          {hints.map((hint) => (
            <TextLink key={hint} disabled={disabled} onClick={() => add(hint)}>
              {hint}
            </TextLink>
          ))}
        </p>
      )}
      <PresetTextPicker
        items={extras}
        label="常用要求"
        header="点一条追加到「额外要求」——不会覆盖你已经写的，可多选几条"
        disabled={disabled}
        onPick={({ text }) => {
          add(text);
          toast('ok', '已追加这条要求');
        }}
      />
    </div>
  );
}
