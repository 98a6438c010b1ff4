import { type ComponentProps, type ReactNode, useId } from 'react';
import { Field, hintOf } from './Field';
import styles from './TextField.module.css';

interface TextFieldProps extends Omit<ComponentProps<'input'>, 'onChange' | 'value'> {
  /** Shown above the field. Without it, give an `aria-label`. */
  label?: string;
  hint?: ReactNode;
  /** What is wrong and how to mend it; takes the hint's place. */
  error?: string;
  /** Shown inside the field, at its start. */
  icon?: ReactNode;
  /** Shown inside the field, at its end: a button or a unit. */
  trailing?: ReactNode;
  value: string;
  onChange: (value: string) => void;
}

export function TextField({
  label,
  hint,
  error,
  icon,
  trailing,
  onChange,
  className = '',
  ...rest
}: TextFieldProps) {
  const id = useId();
  // Beside other controls of a row there is no room for it.
  const note = label ? hintOf(hint, rest.value, rest.maxLength) : hint;
  return (
    <Field id={id} label={label} hint={note} error={error} className={className}>
      <div className={styles.box}>
        {icon && <span className={styles.icon}>{icon}</span>}
        <input
          id={id}
          type="text"
          className={styles.input}
          aria-invalid={error ? true : undefined}
          aria-describedby={error || note ? `${id}-note` : undefined}
          onChange={(event) => onChange(event.target.value)}
          {...rest}
        />
        {trailing}
      </div>
    </Field>
  );
}
