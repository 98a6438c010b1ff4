import { ExtraPicker } from '../library/ExtraPicker';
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
  const add = (text: string) => onChange(appendExtra(value, text));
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
      <ExtraPicker genre={genre} scope="oneclick" disabled={disabled} onAdd={add} />
    </div>
  );
}
