import { moveFocus } from './focus';
import styles from './Seg.module.css';

interface SegOption<V extends string | number> {
  readonly value: V;
  readonly label: string;
  /** Tooltip. */
  readonly title?: string;
  readonly disabled?: boolean;
}

interface SegProps<V extends string | number> {
  /** Accessible name of the group. */
  label: string;
  value: V;
  options: readonly SegOption<V>[];
  onChange: (value: V) => void;
  disabled?: boolean;
}

/** A choice among two to four options side by side. */
export function Seg<V extends string | number>({ label, value, options, onChange, disabled }: SegProps<V>) {
  const known = options.some((option) => option.value === value);
  return (
    <div
      role="radiogroup"
      aria-label={label}
      className={styles.seg}
      onKeyDown={(event) => moveFocus(event, '[role="radio"]:not(:disabled)')?.click()}
    >
      {options.map((option, at) => {
        const checked = option.value === value;
        return (
          // biome-ignore lint/a11y/useSemanticElements: a radio input is silent when the chosen option is pressed again.
          <button
            key={option.value}
            type="button"
            role="radio"
            aria-checked={checked}
            tabIndex={checked || (!known && at === 0) ? 0 : -1}
            title={option.title}
            disabled={disabled || option.disabled}
            className={styles.option}
            onClick={() => onChange(option.value)}
          >
            {option.label}
          </button>
        );
      })}
    </div>
  );
}
