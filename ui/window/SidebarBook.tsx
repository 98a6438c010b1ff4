import { lazy, type Ref, Suspense, useState } from 'react';
import { useBooks } from '../book/book-state';
import { type BookStats, peekBookStats } from '../book/book-stats';
import { knownStats } from '../book/known-stats';
import { BookSwitcher } from '../shelf/BookSwitcher';
import { useApp } from '../state/app-store';
import { AnchoredPopover } from '../widgets/AnchoredPopover';
import { hueColor } from '../widgets/hue';
import { IconBook, IconChevronDown } from '../widgets/icons';
import { usePopover } from '../widgets/use-popover';
import styles from './SidebarBook.module.css';

const NewBookDrawer = lazy(async () => ({
  default: (await import('../workspaces/NewBookDrawer')).NewBookDrawer,
}));

/** The book that the writing screens work on, and the way to another one. */
export function SidebarBook() {
  const { toggle, ...popover } = usePopover();
  const [adding, setAdding] = useState(false);
  const addBook = () => {
    popover.onClose(false);
    setAdding(true);
  };
  const manageShelf = () => {
    popover.onClose(false);
    useApp.getState().openMode('write', 'long');
  };
  return (
    <>
      <BookCard ref={popover.anchorRef} open={popover.open} onToggle={toggle} />
      <AnchoredPopover {...popover} width={300} ariaLabel="切换书">
        <BookSwitcher onPick={() => popover.onClose(true)} onNew={addBook} onShelf={manageShelf} />
      </AnchoredPopover>
      {adding && (
        <Suspense>
          <NewBookDrawer onClose={() => setAdding(false)} />
        </Suspense>
      )}
    </>
  );
}

interface BookCardProps {
  ref: Ref<HTMLButtonElement>;
  /** The switcher is showing. */
  open: boolean;
  onToggle: () => void;
}

function BookCard({ ref, open, onToggle }: BookCardProps) {
  const { workspaceId, workspace, current, onShelf } = useBooks();
  const active = useApp(({ route }) => route === 'write');
  const button = {
    ref,
    type: 'button',
    className: styles.card,
    'data-active': active,
    'aria-haspopup': 'listbox',
    'aria-expanded': open,
    onClick: onToggle,
  } as const;
  if (!workspaceId || !workspace) {
    return (
      <button {...button}>
        <span className={styles.lines}>
          <b>还没有选书</b>
          <span className={styles.status}>点这里新建或选一本</span>
        </span>
      </button>
    );
  }
  const name = current?.name ?? workspace.name;
  const { text, warn } = bookStatus(onShelf, knownStats(peekBookStats(workspaceId)), workspace.name);
  return (
    <button {...button} title={`当前写作的书：${name}（点开书架）`}>
      <span className={styles.cover} style={{ color: hueColor(workspace.name) }}>
        <IconBook />
      </span>
      <span className={styles.lines}>
        <b className="book-title two-lines">《{name}》</b>
        <span className={styles.status} data-warn={warn}>
          {text}
        </span>
      </span>
      <IconChevronDown size={14} className={styles.caret} />
    </button>
  );
}

type Progress = Pick<BookStats, 'chapters' | 'unsettled'> & {
  readonly hooks: { readonly attention: readonly unknown[] };
};

/** The card's second line, and whether something waits for the author. */
export function bookStatus(
  onShelf: boolean,
  stats: Progress | null | undefined,
  workspaceName: string,
): { text: string; warn: boolean } {
  if (!onShelf) return { text: '还没加入书架', warn: true };
  if (!stats) return { text: workspaceName, warn: false };
  const unsettled = stats.unsettled.length;
  const due = stats.hooks.attention.length;
  const parts = [
    `已写 ${stats.chapters} 章`,
    unsettled > 0 && `${unsettled} 章未结算`,
    due > 0 && `${due} 条伏笔该收`,
  ];
  return { text: parts.filter(Boolean).join(' · '), warn: unsettled + due > 0 };
}
