import type { ComponentProps } from 'react';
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
export function IconButton({ label, tip = label, size = 'md', className = '', ...rest }: IconButtonProps) {
  return (
    <Tooltip text={tip}>
      <button
        type="button"
        aria-label={label}
        className={`${styles.button} ${styles[size]} ${className}`}
        {...rest}
      />
    </Tooltip>
  );
}
