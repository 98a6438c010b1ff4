import { useApp } from '../state/app-store';
import { IconAlert } from '../widgets/icons';
import styles from './FileWindowNotice.module.css';

/** Says in a file's own window why it cannot be saved for now; the file and what was typed stay. */
export function FileWindowNotice() {
  const signedOut = useApp(({ booted, authenticated }) => booted && !authenticated);
  const unlisted = useApp(({ openFileUnlisted }) => openFileUnlisted);
  if (!signedOut && !unlisted) return null;
  return (
    <p className={styles.notice} role="alert">
      <IconAlert size={15} />
      {signedOut
        ? '登录已失效。这里的文字都还在：在主窗口重新登录后，就能继续保存。'
        : '这个文件所在的空间已不在列表里，暂时存不回去。这里的文字都还在，可以先复制出来。'}
    </p>
  );
}
