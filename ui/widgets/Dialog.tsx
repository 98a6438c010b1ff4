import type { ReactNode } from 'react';
import styles from './Dialog.module.css';
import { IconButton } from './IconButton';
import { IconClose } from './icons';
import { Layer } from './Layer';

interface DialogProps {
  title: string;
  /** Shown before the title. */
  icon?: ReactNode;
  children: ReactNode;
  /** The row of buttons; it stays in view when the body scrolls. */
  footer?: ReactNode;
  /** Width in pixels; never wider than the window. */
  width?: number;
  /** An alert dialog is read out at once and expects an answer. */
  role?: 'dialog' | 'alertdialog';
  /** False: only the dialog's own buttons close it, neither Escape nor the backdrop. */
  dismissible?: boolean;
  onClose: () => void;
}

/** A question or a short task in the middle of the window. Longer work belongs into a Drawer. */
export function Dialog({
  title,
  icon,
  children,
  footer,
  width = 480,
  role,
  dismissible = true,
  onClose,
}: DialogProps) {
  const dismiss = () => {
    if (dismissible) onClose();
  };
  return (
    <Layer
      kind="dialog"
      label={title}
      role={role}
      panelClass={styles.panel}
      style={{ width }}
      onEscape={dismiss}
      onBackdrop={dismiss}
    >
      <div className={styles.head}>
        {icon && <span className={styles.icon}>{icon}</span>}
        <h2 className={styles.title}>{title}</h2>
        {dismissible && (
          <IconButton label="关闭" tip="关闭（Esc）" onClick={onClose}>
            <IconClose />
          </IconButton>
        )}
      </div>
      <div className={styles.body}>{children}</div>
      {footer && <div className={styles.foot}>{footer}</div>}
    </Layer>
  );
}
