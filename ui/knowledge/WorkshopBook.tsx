import { useState } from 'react';
import { BookSwitcher } from '../shelf/BookSwitcher';
import { AnchoredPopover } from '../shell/AnchoredPopover';
import { useApp } from '../shell/app-store';
import { Button } from '../shell/Button';
import { useBooks } from '../shell/book-state';
import { HostPill } from '../shell/HostPill';
import { IconBook, IconChevronDown } from '../shell/icons';
import { usePopover } from '../shell/use-popover';
import { NewBookDrawer } from '../workspaces/NewBookDrawer';
import styles from './WorkshopBook.module.css';

/** The book that the workshop serves, and the way to another one. */
export function WorkshopBook({ note }: { note: string }) {
  const { workspaceId, workspace, current, onShelf, addToShelf } = useBooks();
  const { toggle, ...popover } = usePopover();
  const [adding, setAdding] = useState(false);
  const manageShelf = () => {
    popover.onClose(false);
    useApp.getState().setRoute('write');
  };

  if (!workspaceId || !workspace) {
    return (
      <div className={styles.bar}>
        <IconBook />
        <p>
          <b>还没有选书</b>
          <span>写作的每一步都围着一本书：先新建一本，或把已有的空间加入书架</span>
        </p>
        <Button variant="primary" onClick={() => setAdding(true)}>
          加一本书
        </Button>
        {adding && <NewBookDrawer onClose={() => setAdding(false)} />}
      </div>
    );
  }
  return (
    <div className={styles.bar}>
      <button
        ref={popover.anchorRef}
        type="button"
        className={styles.book}
        title="换一本书（未固定的写作页一起换）"
        aria-haspopup="listbox"
        aria-expanded={popover.open}
        onClick={toggle}
      >
        <b className="book-title">《{current?.name ?? workspace.name}》</b>
        <IconChevronDown size={14} />
      </button>
      <HostPill ws={workspace} />
      <p>
        <span>{note}</span>
      </p>
      {!onShelf && (
        <Button size="sm" onClick={() => addToShelf(workspaceId)}>
          加入书架
        </Button>
      )}
      <AnchoredPopover {...popover} width={264} ariaLabel="切换书">
        <BookSwitcher onPick={() => popover.onClose(true)} onShelf={manageShelf} />
      </AnchoredPopover>
    </div>
  );
}
