import { useApp } from '../state/app-store';
import { Button } from '../widgets/Button';
import type { TodoRow } from './dashboard-book';
import styles from './TodoList.module.css';

interface TodoListProps {
  bookId: string;
  /** Null while nothing is known. */
  rows: readonly TodoRow[] | null;
  /** Something could not be read. */
  incomplete: boolean;
  loading: boolean;
}

/** What waits for the writer, each with the way to where it is done. */
export function TodoList({ bookId, rows, incomplete, loading }: TodoListProps) {
  if (!rows)
    return <p className={styles.note}>{incomplete ? '待办暂时读不到，请刷新后重试。' : '读取中…'}</p>;

  const missing = '部分待办暂时读不到，请刷新后重试。';
  if (rows.length === 0) {
    const text = loading ? '正在读取待办…' : '没有待处理的事，接着写吧。';
    return <p className={styles.note}>{incomplete ? missing : text}</p>;
  }
  const { openTab, openMode } = useApp.getState();
  const act = {
    settle: () => openTab('settle', { bookId }),
    hooks: () => openMode('book', 'hooks', bookId),
    annotations: () => openMode('reviews', 'mine'),
  };
  return (
    <>
      <ul className={styles.rows}>
        {rows.map(({ kind, text, label }) => (
          <li key={label}>
            <span>{text}</span>
            <Button size="sm" onClick={act[kind]}>
              {label}
            </Button>
          </li>
        ))}
      </ul>
      {incomplete && <p className={styles.note}>{missing}</p>}
    </>
  );
}
