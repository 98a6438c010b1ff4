import { type ReactNode, useState } from 'react';
import { type BookRow, useBooks } from '../book/book-state';
import type { NextActionKey } from '../book/next-action';
import { BookCoverDrawer } from '../cover/BookCoverDrawer';
import { useApp } from '../state/app-store';
import { Button } from '../widgets/Button';
import { IconPlus } from '../widgets/icons';
import { NewBookDrawer } from '../workspaces/NewBookDrawer';
import { BookEditDrawer } from './BookEditDrawer';
import styles from './BookShelf.module.css';
import { BookShelfItem } from './BookShelfItem';
import { BookSynopsisDrawer } from './BookSynopsisDrawer';
import { CurrentBookCard } from './CurrentBookCard';
import { useKnownStats } from './use-known-stats';

interface BookShelfProps {
  /** The next step of the current book was chosen. */
  onAction: (book: BookRow, key: NextActionKey) => void;
  /** The third column. */
  side: ReactNode;
  /** Below the current book's card. */
  children: ReactNode;
}

type Shown = 'edit' | 'synopsis' | 'cover';

/** The books of the shelf, and the one that is worked on. */
export function BookShelf({ onAction, side, children }: BookShelfProps) {
  const { books, current, workspaceId, switchTo, removeFromShelf } = useBooks();
  const { byId } = useKnownStats(books);
  const isListWhole = useApp((app) => !app.workspacesMissing);
  const [adding, setAdding] = useState(false);
  const [drawer, setDrawer] = useState<{ readonly book: BookRow; readonly shown: Shown } | null>(null);
  const close = () => setDrawer(null);

  return (
    <div className={styles.columns}>
      <div className={styles.beside}>
        <section className={styles.shelf} aria-label="我的书架">
          <header>
            <h2>
              我的书架 <span>{books.length} 本书</span>
            </h2>
            {books.length > 0 && <p>选择一本书开始操作</p>}
          </header>
          <ul>
            {books.map((book) => (
              <li key={book.id}>
                <BookShelfItem
                  book={book}
                  stats={byId.get(book.id)}
                  current={book.id === workspaceId}
                  onSelect={() => switchTo(book.id)}
                />
              </li>
            ))}
          </ul>
          {books.length === 0 && isListWhole && <p>书架还是空的，添加一本书开始写作。</p>}
          <Button icon={<IconPlus size={15} />} onClick={() => setAdding(true)}>
            加一本书
          </Button>
        </section>
        <div className={styles.side}>{side}</div>
      </div>
      <section className={styles.work} aria-label="当前书的工作区">
        {current && (
          <>
            <h2>当前书</h2>
            <CurrentBookCard
              key={current.id}
              book={current}
              stats={byId.get(current.id)}
              onAction={(key) => onAction(current, key)}
              onEdit={() => setDrawer({ book: current, shown: 'edit' })}
              onSynopsis={() => setDrawer({ book: current, shown: 'synopsis' })}
              onCover={() => setDrawer({ book: current, shown: 'cover' })}
              onRemove={() => removeFromShelf(current.id)}
            />
          </>
        )}
        {children}
      </section>
      {adding && <NewBookDrawer onClose={() => setAdding(false)} />}
      {drawer?.shown === 'edit' && <BookEditDrawer book={drawer.book} onClose={close} />}
      {drawer?.shown === 'synopsis' && (
        <BookSynopsisDrawer workspaceId={drawer.book.id} title={drawer.book.name} onClose={close} />
      )}
      {drawer?.shown === 'cover' && (
        <BookCoverDrawer
          workspaceId={drawer.book.id}
          title={drawer.book.name}
          cloud={drawer.book.workspace.storageMode === 'cloud'}
          onClose={close}
        />
      )}
    </div>
  );
}
