import type { ReactNode } from 'react';
import { invoke } from '../state/request';
import { Button } from '../widgets/Button';
import styles from './BookTool.module.css';

interface WrittenFileProps {
  workspaceId: string;
  path: string;
  children: ReactNode;
}

/** Says what a tool has written, and shows it in the system's file manager. */
export const WrittenFile = ({ workspaceId, path, children }: WrittenFileProps) => (
  <p className={styles.written} role="status">
    <span>
      {children} → <code>{path}</code>
    </span>
    <Button size="sm" onClick={() => void invoke('file:reveal', { workspaceId, path }).catch(() => {})}>
      在文件夹中显示
    </Button>
  </p>
);
