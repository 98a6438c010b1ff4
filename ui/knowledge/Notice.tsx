import type { ReactNode } from 'react';
import { Button } from '../widgets/Button';
import styles from './Notice.module.css';

interface NoticeProps {
  alert?: boolean;
  /** The button at its end. */
  action?: string;
  disabled?: boolean;
  onAction?: () => void;
  children: ReactNode;
}

/** A line of news with, at most, the one step that it calls for. */
export const Notice = ({ alert, action, disabled, onAction, children }: NoticeProps) => (
  <div className={`${styles.notice} ${alert ? styles.alert : ''}`} role={alert ? 'alert' : 'status'}>
    <span>{children}</span>
    {action && (
      <Button size="sm" variant="ghost" disabled={disabled} onClick={onAction}>
        {action}
      </Button>
    )}
  </div>
);
