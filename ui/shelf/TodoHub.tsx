import { useState } from 'react';
import { useBooks } from '../book/book-state';
import { isUnread } from '../book/known-stats';
import { type BookTodo, todosOf } from '../book/todos';
import { hostStateOf } from '../state/host-state';
import { Button } from '../widgets/Button';
import { hueColor } from '../widgets/hue';
import { openWork } from './open-work';
import styles from './TodoHub.module.css';
import { useKnownStats } from './use-known-stats';

const SHOWN = 6;

/** What waits in all books of the shelf. */
export function TodoHub() {
  const { books } = useBooks();
  const { byId, loading } = useKnownStats(books);
  const [isExpanded, setExpanded] = useState(false);
  const todos = todosOf(
    books.map(({ id, name, workspace }) => ({
      id,
      title: name,
      stats: byId.get(id),
      host: hostStateOf(workspace),
    })),
  );
  const missing = books.filter(({ id }) => !byId.has(id));
  const isReading = loading || missing.some(({ id }) => !isUnread(id));
  const next = todos.find(({ target }) => target);
  const act = ({ bookId, target }: BookTodo) => target && openWork(bookId, target);

  if (books.length === 0) return null;
  return (
    <section className={styles.hub} aria-label="跨书待办中心">
      <header>
        <h2>
          待办
          {(todos.length > 0 || missing.length === 0) &&
            ` ${todos.length} 件 · ${new Set(todos.map(({ bookId }) => bookId)).size} 本书`}
        </h2>
        {next && (
          <Button size="sm" onClick={() => act(next)}>
            处理下一件
          </Button>
        )}
      </header>
      {todos.length === 0 ? (
        <p className={styles.note}>
          {isReading ? '正在读取各本书的待办…' : missing.length > 0 ? '待办暂时读不到' : '所有书都没有欠账'}
        </p>
      ) : (
        <ul>
          {(isExpanded ? todos : todos.slice(0, SHOWN)).map((todo) => (
            <li key={`${todo.bookId} ${todo.kind}`}>
              <span style={{ color: hueColor(todo.bookTitle) }} aria-hidden>
                ●
              </span>
              <p>
                <span title={todo.bookTitle}>《{todo.bookTitle}》</span> · {todo.text}
              </p>
              {todo.target && (
                <Button size="sm" variant="ghost" onClick={() => act(todo)}>
                  去处理
                </Button>
              )}
            </li>
          ))}
        </ul>
      )}
      {todos.length > 0 && (isReading || missing.length > 0) && (
        <p className={styles.note}>{isReading ? '其它书的待办仍在读取中…' : '其它书的待办暂时读不到'}</p>
      )}
      {todos.length > SHOWN && (
        <Button size="sm" variant="ghost" aria-expanded={isExpanded} onClick={() => setExpanded(!isExpanded)}>
          {isExpanded ? '收起' : '展开全部'}
        </Button>
      )}
    </section>
  );
}
