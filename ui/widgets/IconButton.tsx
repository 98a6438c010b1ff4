import type { ComponentProps } from 'react';
import { useFocusKept } from './focus';
import styles from './IconButton.module.css';
import { Tooltip } from './Tooltip';

interface IconButtonProps extends Omit<ComponentProps<'button'>, 'title'> {
  /** Accessible name, shown as a tooltip too. */
  label: string;
  /** Another text for the tooltip. */
  tip?: string;
  size?: 'sm' | 'md';
}

/** A button that is only an icon: `<IconButton label="刷新" onClick={…}><IconRefresh /></IconButton>`. */
export function IconButton({
  label,
  tip = label,
  size = 'md',
  className = '',
  disabled = false,
  ref,
  ...rest
}: IconButtonProps) {
  const button = useFocusKept(ref, disabled);
  return (
    <Tooltip text={tip}>
      <button
        ref={button}
        type="button"
        aria-label={label}
        className={`${styles.button} ${styles[size]} ${className}`}
        disabled={disabled}
        {...rest}
      />
    </Tooltip>
  );
}
