import { useBooks } from '../book/book-state';
import type { BookStats } from '../book/book-stats';
import { isUnread, readStatsOf } from '../book/known-stats';
import { useApp } from '../state/app-store';
import { isPinnable } from '../state/tabs';
import { hueColor } from '../widgets/hue';
import { IconButton } from '../widgets/IconButton';
import { IconExternalLink, IconPlus } from '../widgets/icons';
import { Option, PopoverNote } from '../widgets/PopoverParts';
import styles from './BookSwitcher.module.css';
import { useKnownStats } from './use-known-stats';

interface BookSwitcherProps {
  /** Of the page around; one that can belong to a book offers a tab of its own for each. */
  route?: string;
  /** Called once the book is the one that is worked on, or has its tab. */
  onPick: () => void;
  /** Leads to a new book. */
  onNew: () => void;
  /** Leads to where the shelf is managed. */
  onShelf?: () => void;
}

/** The books of the shelf and how far they are; picking one makes it the book to write. */
export function BookSwitcher({ route, onPick, onNew, onShelf }: BookSwitcherProps) {
  const { books, workspaceId, switchTo } = useBooks();
  const { byId } = useKnownStats(books);
  const pick = (id: string) => {
    switchTo(id);
    onPick();
  };
  const openTabOf = (id: string) => {
    useApp.getState().openTab(route!, { bookId: id });
    onPick();
  };
  const hasTabs = route !== undefined && isPinnable(route);
  return (
    <>
      {books.length === 0 && <PopoverNote>书架还是空的</PopoverNote>}
      {books.length > 0 && (
        <div className={styles.books}>
          <div role="listbox" aria-label="切换书" className={styles.column}>
            {books.map((book, at) => (
              <div key={book.id} style={{ gridRow: at + 1 }}>
                <Option
                  selected={book.id === workspaceId}
                  icon={<span style={{ color: hueColor(book.workspace.name) }}>●</span>}
                  sub={progressOf(book.id, byId.get(book.id))}
                  onPick={() => pick(book.id)}
                >
                  {book.name}
                </Option>
              </div>
            ))}
          </div>
          {/* Beside the list, not in it: a list to choose from holds nothing but choices. */}
          {hasTabs && (
            <div className={styles.column}>
              {books.map(({ id, name }, at) => (
                <IconButton
                  key={id}
                  label={`在新标签页打开《${name}》`}
                  size="sm"
                  style={{ gridRow: at + 1 }}
                  onClick={() => openTabOf(id)}
                >
                  <IconExternalLink size={14} />
                </IconButton>
              ))}
            </div>
          )}
        </div>
      )}
      <div className={styles.foot}>
        <button type="button" onClick={onNew}>
          <IconPlus size={14} />
          新建 / 加入一本书
        </button>
        {onShelf && (
          <button type="button" onClick={onShelf}>
            管理书架
          </button>
        )}
      </div>
    </>
  );
}

function progressOf(workspaceId: string, stats: BookStats | undefined): string {
  if (!stats) return isUnread(workspaceId) ? '进度暂时读不到' : '读取中…';
  const { chapters, hooks, thrills, thrillsKnown } = stats;
  const due = hooks.attention.length > 0 ? `（${hooks.attention.length} 条该收）` : '';
  const planted = readStatsOf(stats).hooks ? `${hooks.planted}${due}` : '—';
  return `已写 ${chapters} 章 · 悬置伏笔 ${planted}${thrillsKnown ? ` · 爽点 ${thrills.total}` : ''}`;
}
