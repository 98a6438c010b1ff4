// biome-ignore-all lint/a11y/useSemanticElements: a table of this size is drawn in pieces; VirtualEntries gives each entry its place in the tab order.
// biome-ignore-all lint/a11y/useFocusableInteractive: a table of this size is drawn in pieces; VirtualEntries gives each entry its place in the tab order.

import type { ReactNode } from 'react';
import type { NodeEntry } from '../../common/records/node';
import { fmtBytes } from '../state/amounts';
import { Badge } from '../widgets/Badge';
import { Spinner } from '../widgets/Spinner';
import { type EntryProps, VirtualEntries } from '../widgets/VirtualEntries';
import { ReviewChip, SyncMark } from './EntryBadges';
import { EntryButtons } from './EntryButtons';
import type { EntryActions } from './entry-view';
import styles from './FileList.module.css';
import { FileTypeIcon } from './FileTypeIcon';
import { fmtMtime } from './file-kinds';

interface FolderViewProps {
  label: string;
  entries: readonly NodeEntry[];
  actions: EntryActions;
  place: string;
  startId?: string;
  foot: ReactNode;
}

const idOf = ({ id, path }: NodeEntry) => id || path;

export const FileList = ({ actions, ...list }: FolderViewProps) => (
  <VirtualEntries
    {...list}
    kind="table"
    idOf={idOf}
    height={40}
    head={
      <div role="row" className={`${styles.row} ${styles.head}`}>
        <span role="columnheader">
          <span className="sr-only">选择</span>
        </span>
        <span role="columnheader">名称</span>
        <span role="columnheader">修改时间</span>
        <span role="columnheader">大小</span>
        <span role="columnheader">状态</span>
        <span role="columnheader">批注</span>
        <span role="columnheader">操作</span>
      </div>
    }
    onKey={actions.onKey}
  >
    {(entry, props) => <Row entry={entry} actions={actions} props={props} />}
  </VirtualEntries>
);

interface RowProps {
  entry: NodeEntry;
  actions: EntryActions;
  props: EntryProps;
}

function Row({ entry, actions, props }: RowProps) {
  const isDir = entry.type === 'dir';
  const isOpening = isDir && actions.navigatingDir === entry.path;
  const isSelected = actions.selected.has(entry.id);
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: the list answers the keys.
    <div
      {...props}
      data-once
      role="row"
      aria-selected={isSelected}
      aria-label={entry.name}
      className={`${styles.row} ${styles.entry}`}
      onClick={() => actions.enter(entry)}
      onContextMenu={(event) => actions.openMenu(event, entry)}
    >
      <span role="gridcell">
        <SelectBox entry={entry} actions={actions} tabIndex={props.tabIndex} />
      </span>
      <span role="gridcell" className={styles.name} title={entry.name}>
        <FileTypeIcon node={entry} size={18} />
        <span>{entry.name}</span>
        {isOpening && <small>加载中…</small>}
      </span>
      <span role="gridcell" className={styles.quiet}>
        {fmtMtime(entry.updatedAt)}
      </span>
      <span role="gridcell" className={styles.quiet}>
        {isDir ? '—' : fmtBytes(entry.size)}
      </span>
      <span role="gridcell" className={styles.state}>
        {isOpening ? '读取中…' : <SyncMark node={entry} />}
        <ReviewChip node={entry} />
      </span>
      <span role="gridcell" className={styles.quiet}>
        {entry.openAnnotationCount > 0 ? <Badge tone="accent">{entry.openAnnotationCount} 条</Badge> : '-'}
      </span>
      <span role="gridcell" className={styles.buttons}>
        {isOpening ? <Spinner /> : <EntryButtons entry={entry} actions={actions} tabIndex={props.tabIndex} />}
      </span>
    </div>
  );
}

interface SelectBoxProps {
  entry: NodeEntry;
  actions: EntryActions;
  tabIndex: 0 | -1;
}

export const SelectBox = ({ entry, actions, tabIndex }: SelectBoxProps) => (
  // biome-ignore lint/a11y/useKeyWithClickEvents: only keeps clicks from the entry around it.
  <label className={styles.select} onClick={(event) => event.stopPropagation()}>
    <input
      type="checkbox"
      aria-label={`选择 ${entry.name}`}
      tabIndex={tabIndex}
      checked={actions.selected.has(entry.id)}
      onChange={(event) => actions.toggleSelect(entry.id, event.target.checked)}
    />
  </label>
);
