// biome-ignore-all lint/a11y/useSemanticElements: a table of this size is drawn in pieces; VirtualEntries gives each entry its place in the tab order.
// biome-ignore-all lint/a11y/useFocusableInteractive: a table of this size is drawn in pieces; VirtualEntries gives each entry its place in the tab order.

import type { ReactNode } from 'react';
import type { NodeEntry } from '../../common/records/node';
import { fmtBytes } from '../state/amounts';
import { IconCloud } from '../widgets/icons';
import { Spinner } from '../widgets/Spinner';
import { type EntryProps, VirtualEntries } from '../widgets/VirtualEntries';
import { AnnotationCount, ReviewChip, SyncMark } from './EntryBadges';
import { EntryButtons } from './EntryButtons';
import type { EntryActions } from './entry-view';
import styles from './FileGrid.module.css';
import { SelectBox } from './FileList';
import { FileTypeIcon } from './FileTypeIcon';

interface FileGridProps {
  label: string;
  entries: readonly NodeEntry[];
  actions: EntryActions;
  /** Files gathered from all folders: they cannot be selected, and their state here is not known. */
  isGathered?: boolean;
  place?: string;
  startId?: string;
  foot?: ReactNode;
}

const idOf = ({ id, path }: NodeEntry) => id || path;

export const FileGrid = ({ actions, isGathered = false, ...grid }: FileGridProps) => (
  <VirtualEntries
    {...grid}
    kind="cards"
    idOf={idOf}
    height={156}
    cardWidth={168}
    className={styles.grid}
    onKey={actions.onKey}
  >
    {(entry, props) => <FileCard entry={entry} actions={actions} isGathered={isGathered} props={props} />}
  </VirtualEntries>
);

interface FileCardProps {
  entry: NodeEntry;
  actions: EntryActions;
  isGathered: boolean;
  props: EntryProps;
}

function FileCard({ entry, actions, isGathered, props }: FileCardProps) {
  const isDir = entry.type === 'dir';
  const isOpening = isDir && actions.navigatingDir === entry.path;
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: the grid answers the keys.
    <div
      {...props}
      data-once
      role="gridcell"
      aria-label={entry.name}
      aria-selected={isGathered ? undefined : actions.selected.has(entry.id)}
      className={styles.card}
      onClick={() => actions.enter(entry)}
      onContextMenu={(event) => actions.openMenu(event, entry)}
    >
      <div className={styles.top}>
        {!isGathered && <SelectBox entry={entry} actions={actions} tabIndex={props.tabIndex} />}
        {isGathered ? (
          <span className={styles.mark} title="云端文件">
            <IconCloud size={12} />
            云端
          </span>
        ) : isOpening ? (
          <span className={styles.mark} title="正在加载目录...">
            <Spinner size={12} />
            加载中…
          </span>
        ) : (
          <SyncMark node={entry} />
        )}
        <AnnotationCount count={entry.openAnnotationCount} />
      </div>
      <FileTypeIcon node={entry} size={38} className={styles.icon} />
      <b className={styles.name} title={isGathered ? entry.path : entry.name}>
        {entry.name}
      </b>
      <div className={styles.meta}>
        <span>{isOpening ? '正在打开…' : isDir ? '文件夹' : fmtBytes(entry.size)}</span>
        <ReviewChip node={entry} />
        <span className={styles.buttons}>
          <EntryButtons entry={entry} actions={actions} withReveal={!isGathered} tabIndex={props.tabIndex} />
        </span>
      </div>
    </div>
  );
}
