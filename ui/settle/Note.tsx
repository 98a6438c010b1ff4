import type { ReactNode } from 'react';
import { IconAlert, IconCheck } from '../shell/icons';
import styles from './Note.module.css';

interface NoteProps {
  tone?: 'warn' | 'danger' | 'ok';
  children: ReactNode;
}

/** Something that the author should know before going on. What is wrong is read out at once. */
export const Note = ({ tone = 'warn', children }: NoteProps) => (
  <div className={`${styles.note} ${styles[tone]}`} role={tone === 'danger' ? 'alert' : 'status'}>
    {tone === 'ok' ? <IconCheck size={15} /> : <IconAlert size={15} />}
    <div className={styles.text}>{children}</div>
  </div>
);
