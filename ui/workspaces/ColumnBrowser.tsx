// biome-ignore-all lint/a11y/useSemanticElements: a table of this size is drawn in pieces; VirtualEntries gives each entry its place in the tab order.
// biome-ignore-all lint/a11y/useFocusableInteractive: a table of this size is drawn in pieces; VirtualEntries gives each entry its place in the tab order.

import { type KeyboardEvent, useEffect, useRef, useState } from 'react';
import type { NodeEntry } from '../../common/records/node';
import { useApp } from '../state/app-store';
import { IconChevronRight, IconFolder } from '../widgets/icons';
import { Spinner } from '../widgets/Spinner';
import { type EntryProps, VirtualEntries } from '../widgets/VirtualEntries';
import styles from './ColumnBrowser.module.css';
import type { Column } from './columns';
import { AnnotationCount, SyncGlyph } from './EntryBadges';
import { narrowByName } from './entry-view';
import { FileTypeIcon } from './FileTypeIcon';
import { Unreachable } from './ListingTrouble';
import { useListing } from './listing';
import { type MenuRequest, menuAt } from './menu-request';
import { NodeContextMenu } from './NodeContextMenu';
import { useColumns } from './use-columns';

const idOf = ({ path }: NodeEntry) => path;

const ENTRY = '[role="option"][tabindex="0"]';

/** The folders of the current path side by side; `filter` narrows the last of them. */
export function ColumnBrowser({ filter }: { filter: string }) {
  const workspaceId = useApp((app) => app.currentWorkspaceId);
  const currentPath = useApp((app) => app.currentPath);
  const { columns, opening, loading, openDir, handleNodeChanged } = useColumns();
  const [selFile, setSelFile] = useState<string | null>(null);
  const [menu, setMenu] = useState<MenuRequest | null>(null);
  const strip = useRef<HTMLDivElement>(null);
  const count = columns.length;
  const chain = currentPath.split('/');

  // biome-ignore lint/correctness/useExhaustiveDependencies: each of them adds or takes a column.
  useEffect(() => {
    strip.current?.scrollTo({ left: strip.current.scrollWidth, behavior: 'smooth' });
  }, [count, opening]);

  const listing = useListing();
  if (!workspaceId) return null;
  if (count === 0 && !loading && listing === 'unknown') return <Unreachable path={currentPath} />;

  const enter = (at: number, entry: NodeEntry) => {
    if (entry.type === 'dir') {
      void openDir(at, entry);
      return;
    }
    setSelFile(entry.path);
    void useApp.getState().openFile(entry);
  };

  const focusColumn = (at: number) =>
    strip.current?.children[at]?.querySelector<HTMLElement>(ENTRY)?.focus({ preventScroll: false });

  const onKey = (event: KeyboardEvent, at: number, entry: NodeEntry) => {
    switch (event.key) {
      case 'Enter':
        enter(at, entry);
        break;
      case 'ArrowRight':
        if (columns[at + 1]?.path === entry.path) focusColumn(at + 1);
        else if (entry.type === 'dir') void openDir(at, entry);
        break;
      case 'ArrowLeft':
      case 'Backspace':
        if (at > 0) focusColumn(at - 1);
        break;
      case 'F2':
        setMenu({ ...menuAt(event), node: entry, start: 'rename' });
        break;
      case 'Delete':
        setMenu({ ...menuAt(event), node: entry, start: 'delete' });
        break;
      default:
        return;
    }
    event.preventDefault();
    event.stopPropagation();
  };

  return (
    <div ref={strip} className={styles.strip}>
      {columns.map((column, at) => (
        <ColumnOf
          key={column.path}
          column={column}
          filter={column.path === currentPath ? filter : ''}
          isOpen={(entry) => (entry.type === 'dir' ? entry.name === chain[at] : entry.path === selFile)}
          opening={opening?.path ?? null}
          onEnter={(entry) => enter(at, entry)}
          onKey={(event, entry) => onKey(event, at, entry)}
          onMenu={setMenu}
        />
      ))}
      {opening && <Waiting name={opening.name} rows={6} text="正在加载子栏目…" />}
      {!opening && count === 0 && loading && <Waiting name="根目录" rows={5} text="正在加载根目录…" />}
      {menu && <NodeContextMenu {...menu} onClose={() => setMenu(null)} onChanged={handleNodeChanged} />}
    </div>
  );
}

interface ColumnOfProps {
  column: Column;
  /** The text that narrows it. */
  filter: string;
  isOpen: (entry: NodeEntry) => boolean;
  /** The folder that is being opened. */
  opening: string | null;
  onEnter: (entry: NodeEntry) => void;
  onKey: (event: KeyboardEvent, entry: NodeEntry) => void;
  onMenu: (menu: MenuRequest) => void;
}

function ColumnOf({ column, filter, isOpen, opening, onEnter, onKey, onMenu }: ColumnOfProps) {
  const entries = narrowByName(column.items, filter);
  if (entries.length === 0) {
    // A message below the columns says that the search found nothing.
    return (
      <div className={styles.column}>
        {column.items.length === 0 && <p className={styles.empty}>空目录</p>}
      </div>
    );
  }
  const row = (entry: NodeEntry, props: EntryProps) => (
    // biome-ignore lint/a11y/useKeyWithClickEvents: the list answers the keys.
    <div
      {...props}
      data-once
      role="option"
      aria-selected={isOpen(entry)}
      title={entry.path}
      className={styles.entry}
      onClick={() => onEnter(entry)}
      onContextMenu={(event) => onMenu({ ...menuAt(event), node: entry })}
    >
      <FileTypeIcon node={entry} size={15} />
      <span className={styles.name}>{entry.name}</span>
      <AnnotationCount count={entry.openAnnotationCount} />
      {entry.type === 'file' && <SyncGlyph node={entry} />}
      {entry.type === 'dir' &&
        (opening === entry.path ? (
          <Spinner size={12} />
        ) : (
          <IconChevronRight size={13} className={styles.chevron} />
        ))}
    </div>
  );
  return (
    <VirtualEntries
      label={column.path || '根目录'}
      kind="list"
      entries={entries}
      idOf={idOf}
      height={30}
      place={`${column.path}?${filter}`}
      className={styles.column}
      onKey={onKey}
    >
      {row}
    </VirtualEntries>
  );
}

const Waiting = ({ name, rows, text }: { name: string; rows: number; text: string }) => (
  <div className={styles.column} role="status">
    <p className={styles.head}>
      <IconFolder size={15} />
      <b>{name}</b>
      <Spinner size={12} />
    </p>
    {Array.from({ length: rows }, (_, at) => (
      // biome-ignore lint/suspicious/noArrayIndexKey: they are all the same.
      <i key={at} className={styles.blank} />
    ))}
    <p className={styles.empty}>{text}</p>
  </div>
);
