import type { ReactNode } from 'react';
import { IconAlert, IconCheck } from './icons';
import styles from './Note.module.css';

interface NoteProps {
  /** `plain` is a remark without a frame. */
  tone?: 'plain' | 'warn' | 'danger' | 'ok';
  /** Read out at once, as what is wrong always is. */
  isUrgent?: boolean;
  /** A button at the end. */
  action?: ReactNode;
  children: ReactNode;
}

/** Something that the author should know before going on. */
export const Note = ({ tone = 'warn', isUrgent = tone === 'danger', action, children }: NoteProps) => (
  <div className={`${styles.note} ${styles[tone]}`} role={isUrgent ? 'alert' : 'status'}>
    {tone === 'ok' && <IconCheck size={15} />}
    {(tone === 'warn' || tone === 'danger') && <IconAlert size={15} />}
    <div className={styles.text}>{children}</div>
    {action}
  </div>
);
