import { useEffect, useRef, useState } from 'react';
import { nameOf } from '../../common/paths';
import type { NodeEntry } from '../../common/records/node';
import { latest } from '../state/latest';
import { invoke } from '../state/request';
import { Badge } from '../widgets/Badge';
import { Button } from '../widgets/Button';
import { Dialog } from '../widgets/Dialog';
import { EmptyState } from '../widgets/EmptyState';
import { IconChevronRight, IconFileText, IconFolder } from '../widgets/icons';
import { VirtualEntries } from '../widgets/VirtualEntries';
import styles from './ReferencePickerModal.module.css';
import { type PickedLines, pickLine, type ReferenceTarget, referenceQuote } from './reference-quote';

interface ReferencePickerModalProps {
  workspaceId: string;
  onInsert: (quote: string) => void;
  onClose: () => void;
}

interface Column {
  readonly path: string;
  readonly entries: readonly NodeEntry[];
  /** Name of the entry chosen in it. */
  readonly chosen?: string;
}

type Preview =
  | { readonly kind: 'loading' }
  | { readonly kind: 'lines'; readonly lines: readonly string[] }
  | { readonly kind: 'none'; readonly why: string };

/** Points at a folder, a file or lines of one, as a quote for a comment. */
export function ReferencePickerModal({ workspaceId, onInsert, onClose }: ReferencePickerModalProps) {
  const picker = useReferencePicker(workspaceId);
  const { columns, loading, target } = picker;
  const strip = useRef<HTMLDivElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a folder that was just opened comes into view.
  useEffect(() => {
    strip.current?.scrollTo({ left: strip.current.scrollWidth });
  }, [columns.length]);
  return (
    <Dialog
      title="插入空间资源引用"
      icon="📎"
      width={960}
      onClose={onClose}
      footer={
        <>
          <span className={styles.target}>
            当前引用类型： <Badge tone={target ? 'accent' : undefined}>{targetText(target)}</Badge>
          </span>
          <Button onClick={onClose}>取消</Button>
          <Button
            variant="primary"
            disabled={!target}
            onClick={() => {
              if (!target) return;
              onInsert(referenceQuote(target));
              onClose();
            }}
          >
            确认插入引用
          </Button>
        </>
      }
    >
      <p className={styles.hint}>支持浏览空间所有目录、选取文件或截取特定代码行段插入批注</p>
      <div className={styles.body}>
        <div ref={strip} className={styles.columns}>
          {loading && columns.length === 0 && <EmptyState kind="loading" title="正在加载空间目录…" />}
          {!loading && columns.length === 0 && <EmptyState kind="failed" title="没能读取空间目录" />}
          {columns.map((column, at) => (
            <section key={column.path} className={styles.column}>
              <h3>{at === 0 ? '空间根目录' : nameOf(column.path)}</h3>
              {column.entries.length === 0 && <p className={styles.hint}>（空文件夹）</p>}
              <VirtualEntries
                label={column.path || '空间根目录'}
                kind="buttons"
                entries={column.entries}
                idOf={({ id, path }) => id || path}
                height={30}
              >
                {(entry, props) => (
                  <button
                    {...props}
                    type="button"
                    title={entry.name}
                    className={styles.entry}
                    aria-pressed={entry.name === column.chosen}
                    onClick={() => void picker.choose(at, entry)}
                  >
                    {entry.type === 'dir' ? <IconFolder size={14} /> : <IconFileText size={14} />}
                    <span>{entry.name}</span>
                    {entry.type === 'dir' && <IconChevronRight size={13} />}
                  </button>
                )}
              </VirtualEntries>
            </section>
          ))}
        </div>
        <PreviewPanel {...picker} />
      </div>
    </Dialog>
  );
}

function targetText(target: ReferenceTarget | null): string {
  switch (target?.kind) {
    case 'folder':
      return `📂 目录引用: ${target.path}/`;
    case 'lines':
      return `📌 代码段引用: ${target.path} (第 ${target.start}-${target.end} 行)`;
    case 'file':
      return `📄 文件引用: ${target.path}`;
    case undefined:
      return '尚未选择目标';
  }
}

function useReferencePicker(workspaceId: string) {
  const [columns, setColumns] = useState<readonly Column[]>([]);
  const [loading, setLoading] = useState(true);
  const [target, setTarget] = useState<ReferenceTarget | null>(null);
  const [preview, setPreview] = useState<Preview | null>(null);
  const [picked, setPicked] = useState<PickedLines | null>(null);
  /** Only the latest choice may show what it asked for. */
  const ask = useRef(latest());

  useEffect(() => {
    const isCurrent = ask.current();
    setColumns([]);
    setTarget(null);
    setPreview(null);
    setPicked(null);
    setLoading(true);
    invoke('node:children', { workspaceId, path: '' })
      .then(
        (entries) => isCurrent() && setColumns([{ path: '', entries }]),
        () => {},
      )
      .finally(() => isCurrent() && setLoading(false));
    return () => {
      ask.current();
    };
  }, [workspaceId]);

  const choose = async (at: number, { type, name, path, id }: NodeEntry) => {
    const isCurrent = ask.current();
    const kept = columns
      .slice(0, at + 1)
      .map((column, index) => (index === at ? { ...column, chosen: name } : column));
    setColumns(kept);
    setPicked(null);
    if (type === 'dir') {
      setTarget({ kind: 'folder', path });
      setPreview(null);
      const entries = await invoke('node:children', { workspaceId, path }).catch(() => null);
      if (isCurrent() && entries) setColumns([...kept, { path, entries }]);
      return;
    }
    setTarget({ kind: 'file', path });
    setPreview({ kind: 'loading' });
    const read: Preview = await invoke('file:read', { workspaceId, path, nodeId: id, readOnly: true }).then(
      ({ text }) =>
        typeof text === 'string'
          ? { kind: 'lines', lines: text.split(/\r\n?|\n/) }
          : { kind: 'none', why: '该文件不是纯文本或无法预览行内容，可直接引用整个文件。' },
      () => ({
        kind: 'none',
        why: '文件内容暂不可读（可能仅保存在云端或为二进制格式），可直接引用文件。',
      }),
    );
    if (isCurrent()) setPreview(read);
  };

  const pressLine = (line: number) => {
    if (preview?.kind !== 'lines' || !target || target.kind === 'folder') return;
    const next = pickLine(picked, line);
    const { start, end } = next;
    setPicked(next);
    setTarget({
      kind: 'lines',
      path: target.path,
      start,
      end,
      texts: preview.lines.slice(start - 1, end),
    });
  };
  const takeWholeFile = () => {
    setPicked(null);
    if (target) setTarget({ kind: 'file', path: target.path });
  };
  return { columns, loading, target, preview, picked, choose, pressLine, takeWholeFile };
}

function PreviewPanel({
  target,
  preview,
  picked,
  pressLine,
  takeWholeFile,
}: ReturnType<typeof useReferencePicker>) {
  if (!target) {
    return <div className={styles.preview}>请在左侧浏览并选中需要引用的文件夹或文件</div>;
  }
  if (target.kind === 'folder') {
    return (
      <div className={styles.preview}>
        <b>已选中文件夹</b>
        <p>{target.path}/</p>
        <p className={styles.hint}>
          点击右侧或双击进入子目录；或直接点击下方【确认插入】将该目录路径作为上下文引用注入批注。
        </p>
      </div>
    );
  }
  return (
    <div className={styles.preview}>
      <div className={styles.file}>
        <b title={target.path}>{target.path}</b>
        {preview?.kind === 'lines' &&
          (picked ? (
            <Button size="sm" onClick={takeWholeFile}>
              引用整文件
            </Button>
          ) : (
            <span className={styles.hint}>点击行号截取代码段</span>
          ))}
      </div>
      {preview?.kind === 'loading' && <EmptyState kind="loading" title="正在加载文件内容…" />}
      {preview?.kind === 'none' && <p className={styles.hint}>{preview.why}</p>}
      {preview?.kind === 'lines' && (
        <div className={styles.lines}>
          {preview.lines.map((text, at) => {
            const n = at + 1;
            return (
              <button
                key={n}
                type="button"
                className={styles.line}
                aria-pressed={picked !== null && n >= picked.start && n <= picked.end}
                onClick={() => pressLine(n)}
              >
                <span>{n}</span>
                <span>{text || ' '}</span>
              </button>
            );
          })}
        </div>
      )}
    </div>
  );
}
