import { type ComponentProps, type ReactNode, useId } from 'react';
import { Field, hintOf } from './Field';
import styles from './TextArea.module.css';

interface TextAreaProps extends Omit<ComponentProps<'textarea'>, 'onChange' | 'value'> {
  /** Shown above the field. Without it, give an `aria-label`. */
  label?: string;
  hint?: ReactNode;
  /** What is wrong and how to mend it; takes the hint's place. */
  error?: string;
  value: string;
  onChange: (value: string) => void;
}

/** Several lines of text. It grows with what is written, from so many `rows` on. */
export function TextArea({ label, hint, error, onChange, rows = 3, className, ...rest }: TextAreaProps) {
  const id = useId();
  const note = hintOf(hint, rest.value, rest.maxLength);
  return (
    <Field id={id} label={label} hint={note} error={error} className={className}>
      <textarea
        id={id}
        style={{ minHeight: `calc(${rows}lh + 16px)` }}
        className={styles.area}
        aria-invalid={error ? true : undefined}
        aria-describedby={error || note ? `${id}-note` : undefined}
        onChange={(event) => onChange(event.target.value)}
        {...rest}
      />
    </Field>
  );
}
