import { Fragment, useCallback, useEffect, useRef, useState } from 'react';
import { messageOf } from '../../common/errors';
import type { NodeEntry } from '../../common/records/node';
import { latest } from '../state/latest';
import { invoke } from '../state/request';
import { Button } from '../widgets/Button';
import { EmptyState } from '../widgets/EmptyState';
import { IconButton } from '../widgets/IconButton';
import { IconChevronRight, IconFileText, IconFolder, IconRefresh } from '../widgets/icons';
import { type EntryProps, VirtualEntries } from '../widgets/VirtualEntries';
import styles from './WorkspaceBookPicker.module.css';
import { type WorkspaceBookChoice, workspaceBookChoice, workspaceBookRows } from './workspace-books';

interface WorkspaceBookPickerProps {
  workspaceId: string;
  workspaceName: string;
  onClose: () => void;
  /** Takes the book; the picker waits for it. */
  onPick: (choice: WorkspaceBookChoice) => Promise<void>;
}

/** The folders of a workspace, to pick a book from: a file, or a folder with a file for each chapter. */
export function WorkspaceBookPicker({
  workspaceId,
  workspaceName,
  onClose,
  onPick,
}: WorkspaceBookPickerProps) {
  const { path, entries, error, open } = useFolder(workspaceId);
  const [choosing, setChoosing] = useState(false);
  const loading = entries === null && error === '';
  const names = path === '' ? [] : path.split('/');

  async function choose(choice: WorkspaceBookChoice | null) {
    if (!choice || choosing) return;
    setChoosing(true);
    await onPick(choice);
    setChoosing(false);
  }

  return (
    <div className={styles.picker}>
      <div className={styles.head}>
        <b>从空间里选</b>
        <span>{workspaceName}</span>
        <Button size="sm" variant="ghost" onClick={onClose}>
          收起
        </Button>
      </div>
      <nav className={styles.trail} aria-label="目录">
        <Button size="sm" variant="ghost" disabled={choosing} onClick={() => void open('')}>
          空间根目录
        </Button>
        {names.map((name, index) => {
          const folder = names.slice(0, index + 1).join('/');
          return (
            <Fragment key={folder}>
              <IconChevronRight size={13} />
              <Button size="sm" variant="ghost" disabled={choosing} onClick={() => void open(folder)}>
                {name}
              </Button>
            </Fragment>
          );
        })}
        <IconButton size="sm" label="刷新目录" disabled={loading || choosing} onClick={() => void open(path)}>
          <IconRefresh size={14} />
        </IconButton>
      </nav>
      {loading && <p className={styles.late}>正在读取空间目录…</p>}
      {error && (
        <EmptyState
          kind="failed"
          title={error}
          action={<Button onClick={() => void open(path)}>重试</Button>}
        />
      )}
      {entries?.length === 0 && <p className={styles.empty}>这个文件夹里还没有文件。</p>}
      {entries && entries.length > 0 && (
        <VirtualEntries
          label={path || '空间根目录'}
          kind="buttons"
          className={styles.rows}
          entries={entries}
          idOf={(entry) => entry.path}
          height={34}
          place={path}
        >
          {(entry, props) => (
            <Row
              entry={entry}
              props={props}
              disabled={choosing}
              onOpen={() => void open(entry.path)}
              onChoose={(choice) => void choose(choice)}
            />
          )}
        </VirtualEntries>
      )}
      <div className={styles.foot}>
        <span>整本文件选 txt / md；按章节存放的书可选择所在文件夹。</span>
        {path !== '' && (
          <Button
            variant="primary"
            busy={choosing}
            disabled={!entries?.length}
            onClick={() => void choose({ kind: 'workspace-dir', path, title: names.at(-1)! })}
          >
            {choosing ? '正在选择…' : '选择当前文件夹'}
          </Button>
        )}
      </div>
    </div>
  );
}

interface RowProps {
  entry: NodeEntry;
  props: EntryProps;
  disabled: boolean;
  onOpen: () => void;
  onChoose: (choice: WorkspaceBookChoice) => void;
}

function Row({ entry, props, disabled, onOpen, onChoose }: RowProps) {
  const isFolder = entry.type === 'dir';
  const choice = isFolder ? null : workspaceBookChoice(entry);
  const action = choice ? '选择文件' : '不支持此格式';
  const press = choice ? () => onChoose(choice) : isFolder ? onOpen : undefined;
  return (
    <button
      {...props}
      type="button"
      title={entry.path}
      // The arrow keys pass through what cannot be chosen.
      aria-disabled={disabled || !press}
      onClick={disabled ? undefined : press}
    >
      {isFolder ? <IconFolder /> : <IconFileText />}
      <b>{entry.name}</b>
      <span>{isFolder ? '打开文件夹' : action}</span>
      {isFolder && <IconChevronRight size={13} />}
    </button>
  );
}

/** The folder that is open: an answer for a folder left meanwhile is dropped. */
function useFolder(workspaceId: string) {
  const [path, setPath] = useState('');
  const [entries, setEntries] = useState<readonly NodeEntry[] | null>(null);
  const [error, setError] = useState('');
  const ask = useRef(latest());
  const open = useCallback(
    async (folder: string) => {
      const isCurrent = ask.current();
      setPath(folder);
      setEntries(null);
      setError('');
      try {
        const listing = await invoke('node:children', { workspaceId, path: folder });
        if (isCurrent()) setEntries(Array.isArray(listing) ? workspaceBookRows(listing) : []);
      } catch (failure) {
        if (isCurrent()) setError(messageOf(failure) || '暂时读不到这个目录，请重试');
      }
    },
    [workspaceId],
  );
  useEffect(() => {
    void open('');
    return () => {
      ask.current();
    };
  }, [open]);
  return { path, entries, error, open };
}
