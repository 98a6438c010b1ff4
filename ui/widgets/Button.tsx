import type { ComponentProps, ReactNode } from 'react';
import styles from './Button.module.css';
import { useFocusKept } from './focus';
import { Spinner } from './Spinner';

interface ButtonProps extends ComponentProps<'button'> {
  /** One primary button a view; "ghost" for what stands beside others; "danger" only where something is lost. */
  variant?: 'primary' | 'secondary' | 'ghost' | 'danger';
  size?: 'sm' | 'md';
  icon?: ReactNode;
  /** Under way: shows a spinner and cannot be pressed again. */
  busy?: boolean;
}

export function Button({
  variant = 'secondary',
  size = 'md',
  icon,
  busy = false,
  disabled = false,
  className = '',
  children,
  ref,
  ...rest
}: ButtonProps) {
  const isOff = disabled || busy;
  const button = useFocusKept(ref, isOff);
  return (
    <button
      ref={button}
      type="button"
      className={`${styles.button} ${styles[variant]} ${styles[size]} ${className}`}
      disabled={isOff}
      aria-busy={busy || undefined}
      {...rest}
    >
      {busy ? <Spinner /> : icon}
      {children}
    </button>
  );
}
