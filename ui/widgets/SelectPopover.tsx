import type { CSSProperties } from 'react';
import { AnchoredPopover } from './AnchoredPopover';
import { IconChevronDown } from './icons';
import { Option, OptionList, PopoverHead, PopoverNote } from './PopoverParts';
import styles from './SelectPopover.module.css';
import { usePopover } from './use-popover';

export interface SelectOption<V extends string | number> {
  readonly value: V;
  readonly label: string;
  readonly sub?: string;
  readonly disabled?: boolean;
}

interface SelectPopoverProps<V extends string | number> {
  /** What is being chosen. */
  label: string;
  value: V | null | undefined;
  options: readonly SelectOption<V>[];
  onChange: (value: V) => void;
  placeholder?: string;
  heading?: { title: string; hint?: string };
  /** Shown in an empty list. */
  emptyHint?: string;
  prefer?: 'down' | 'up';
  width?: number;
  className?: string;
  style?: CSSProperties;
  disabled?: boolean;
}

export function SelectPopover<V extends string | number>({
  label,
  value,
  options,
  onChange,
  placeholder,
  heading = { title: label },
  emptyHint = '没有可选项',
  prefer,
  width = 280,
  className = '',
  style,
  disabled = false,
}: SelectPopoverProps<V>) {
  const { toggle, ...popover } = usePopover();
  const current = options.find((option) => option.value === value);
  return (
    <>
      <button
        ref={popover.anchorRef}
        type="button"
        className={`${styles.trigger} ${className}`}
        style={style}
        disabled={disabled || options.length === 0}
        aria-label={`${label}：${current?.label ?? placeholder ?? '未选择'}`}
        aria-haspopup="dialog"
        aria-expanded={popover.open}
        onClick={toggle}
      >
        {current || placeholder ? (
          <span className={current ? styles.text : styles.placeholder}>{current?.label ?? placeholder}</span>
        ) : (
          <span className={`seen-only ${styles.placeholder}`} data-text="请选择" />
        )}
        <IconChevronDown size={14} />
      </button>
      <AnchoredPopover {...popover} prefer={prefer} width={width} ariaLabel={label}>
        <PopoverHead {...heading} />
        <OptionList label={label}>
          {options.length === 0 && <PopoverNote>{emptyHint}</PopoverNote>}
          {options.map((option) => (
            <Option
              key={option.value}
              selected={option.value === value}
              disabled={option.disabled}
              sub={option.sub}
              onPick={() => {
                if (option.value !== value) onChange(option.value);
                popover.onClose(true);
              }}
            >
              {option.label}
            </Option>
          ))}
        </OptionList>
      </AnchoredPopover>
    </>
  );
}
