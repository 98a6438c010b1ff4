import { useState } from 'react';
import { type BookTodo, todosOf } from '../phone/todos';
import { useApp } from '../shell/app-store';
import { Button } from '../shell/Button';
import { useBooks } from '../shell/book-state';
import { hostStateOf } from '../shell/host-state';
import { hueColor } from '../shell/hue';
import { useKnownStats } from './known-stats';
import styles from './TodoHub.module.css';

const SHOWN = 6;

/** What waits in all books of the shelf. */
export function TodoHub() {
  const { books, switchTo } = useBooks();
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
  const isReading = loading || books.some(({ id }) => !byId.has(id));
  const next = todos.find(({ target }) => target);
  const act = (todo: BookTodo) => goTo(todo, switchTo);

  return (
    <section className={styles.hub} aria-label="跨书待办中心">
      <header>
        <h2>
          待办 {todos.length} 件 · {new Set(todos.map(({ bookId }) => bookId)).size} 本书
        </h2>
        {next && (
          <Button size="sm" onClick={() => act(next)}>
            处理下一件
          </Button>
        )}
      </header>
      {todos.length === 0 ? (
        <p className={styles.note}>{isReading ? '正在读取各本书的待办…' : '所有书都没有欠账'}</p>
      ) : (
        <ul>
          {(isExpanded ? todos : todos.slice(0, SHOWN)).map((todo) => (
            <li key={`${todo.bookId} ${todo.kind}`}>
              <span style={{ color: hueColor(todo.bookTitle) }} aria-hidden>
                ●
              </span>
              <p>
                《{todo.bookTitle}》 · {todo.text}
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
      {todos.length > 0 && isReading && <p className={styles.note}>其它书的待办仍在读取中…</p>}
      {todos.length > SHOWN && (
        <Button size="sm" variant="ghost" aria-expanded={isExpanded} onClick={() => setExpanded(!isExpanded)}>
          {isExpanded ? '收起' : '展开全部'}
        </Button>
      )}
    </section>
  );
}

/** Opens the screen where a to-do is done. */
function goTo({ bookId, target }: BookTodo, switchTo: (bookId: string) => void) {
  if (!target) return;
  const { openSettleFor, openMode, openTab } = useApp.getState();
  const { route, mode, settle } = target;
  if (settle) {
    openSettleFor({ workspaceId: bookId, ...settle, readPending: true });
  } else if (route === 'write') {
    // The page of all books shows the drawers of the one that is written.
    switchTo(bookId);
    openMode(route, mode ?? '');
  } else if (mode) {
    openMode(route, mode, bookId);
  } else {
    openTab(route, { bookId });
  }
}
