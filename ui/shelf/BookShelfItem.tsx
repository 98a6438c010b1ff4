import type { BookRow } from '../book/book-state';
import type { BookStats } from '../book/book-stats';
import { isUnread } from '../book/known-stats';
import { formatWords } from '../book/next-action';
import styles from './BookShelfItem.module.css';
import { Cover } from './Cover';
import { useBookCover } from './use-book-cover';

interface BookShelfItemProps {
  book: BookRow;
  stats: BookStats | undefined;
  current: boolean;
  onSelect: () => void;
}

export function BookShelfItem({ book, stats, current, onSelect }: BookShelfItemProps) {
  const cover = useBookCover(book.id);
  const missing = isUnread(book.id) ? '进度暂时读不到' : '正在读取进度…';
  const progress = stats ? `已写 ${stats.chapters} 章 · ${formatWords(stats.words)}` : missing;
  return (
    <button type="button" className={styles.item} aria-pressed={current} onClick={onSelect}>
      <Cover src={cover} name={book.workspace.name} size="md" />
      <span className={styles.lines}>
        <b className="two-lines" title={book.name}>
          {book.name}
        </b>
        <span>{progress}</span>
        {current && <span className={styles.current}>当前</span>}
      </span>
    </button>
  );
}
