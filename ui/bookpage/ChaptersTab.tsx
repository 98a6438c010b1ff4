import { useState } from 'react';
import { notReadHere } from '../book/files-elsewhere';
import { lacksSummaries } from '../book/resource-gaps';
import type { ChapterRow } from '../book/storyline';
import { chapterStateText } from '../book/storyline';
import { grouped } from '../state/amounts';
import { Button } from '../widgets/Button';
import { Dim } from '../widgets/Dim';
import { EmptyState } from '../widgets/EmptyState';
import { Seg } from '../widgets/Seg';
import { ChapterPreview } from './ChapterPreview';
import styles from './ChaptersTab.module.css';
import { chapterActions } from './chapter-actions';
import {
  CHAPTER_FILTERS,
  type ChapterFilter,
  type ChapterOrder,
  LEVEL_TEXT,
  listChapters,
  moodText,
} from './chapter-list';
import { NoText } from './parts';
import parts from './parts.module.css';
import { TensionChart } from './TensionChart';
import type { TabProps } from './tab-context';

const STEP = 50;

const ORDERS = [
  { value: 'newest', label: '新的在前' },
  { value: 'oldest', label: '旧的在前' },
] as const;

/** Every chapter of the manuscript, and beside the list the text of the one that was chosen. */
export function ChaptersTab({ ctx }: TabProps) {
  const { workspaceId, res, loading } = ctx;
  const [filter, setFilter] = useState<ChapterFilter>('all');
  const [order, setOrder] = useState<ChapterOrder>('newest');
  const [limit, setLimit] = useState(STEP);
  const [selectedPath, setSelectedPath] = useState('');

  if (!res)
    return loading ? <Waiting /> : <EmptyState kind="failed" title="暂时读不到章节，请点页头刷新。" />;

  const choose = (next: ChapterFilter) => {
    if (next !== filter) setSelectedPath('');
    setFilter(next);
    setLimit(STEP);
  };
  const { rows, tension, filesKnown, fileReadFailed } = res;
  const shown = listChapters(rows, filter, order);
  const selected = rows.find(({ path }) => path === selectedPath);
  return (
    <div className={styles.split} data-open={selected && true}>
      <div className={parts.tab}>
        {filesKnown ? (
          <TensionChart points={tension} readFailed={lacksSummaries(res)} />
        ) : (
          <Dim>{notReadHere(res.workspaceId)}</Dim>
        )}
        {rows.length > 0 && (
          <div className={styles.tools}>
            <Seg
              label="筛选章节"
              value={filter}
              options={CHAPTER_FILTERS.map(({ value, label, keeps }) => ({
                value,
                label: `${label} ${rows.filter(keeps).length}`,
              }))}
              onChange={choose}
            />
            <Seg label="章节顺序" value={order} options={ORDERS} onChange={setOrder} />
          </div>
        )}
        {shown.length > 0 && (
          <div className={styles.list}>
            <Dim>点击章节查看正文预览</Dim>
            <ChapterTable
              workspaceId={workspaceId}
              rows={shown.slice(0, limit)}
              unread={fileReadFailed?.summaries ?? []}
              selectedPath={selectedPath}
              onSelect={setSelectedPath}
            />
            {shown.length > limit && <Button onClick={() => setLimit(limit + STEP)}>再显示 {STEP} 行</Button>}
          </div>
        )}
        {shown.length === 0 &&
          (rows.length > 0 ? <Dim>这个筛选下没有章节</Dim> : <NoText workspaceId={workspaceId} />)}
      </div>
      {selected && <ChapterPreview ctx={ctx} row={selected} onClose={() => setSelectedPath('')} />}
    </div>
  );
}

const HEADINGS = ['章', '章名', '状态', '字数（估算）', '情绪', '爽点', '张力', '结算时间', '摘要'] as const;

const Head = () => (
  <thead>
    <tr>
      {HEADINGS.map((heading) => (
        <th key={heading} scope="col">
          {heading}
        </th>
      ))}
      <td />
    </tr>
  </thead>
);

interface ChapterTableProps {
  workspaceId: string;
  rows: readonly ChapterRow[];
  /** Chapters whose summary could not be read. */
  unread: readonly number[];
  selectedPath: string;
  onSelect: (path: string) => void;
}

function ChapterTable({ workspaceId, rows, unread, selectedPath, onSelect }: ChapterTableProps) {
  return (
    <table className={`${parts.table} ${styles.table}`}>
      <Head />
      <tbody>
        {rows.map((row) => {
          const { ch, path, title, words, state, thrill, tension, settledAt, summary } = row;
          const { settle, write } = chapterActions(workspaceId, row);
          return (
            <tr
              key={path}
              data-once
              tabIndex={0}
              title="查看正文预览"
              aria-current={path === selectedPath || undefined}
              onClick={() => onSelect(path)}
              onKeyDown={(event) => {
                if (event.target !== event.currentTarget || !['Enter', ' '].includes(event.key)) return;
                event.preventDefault();
                onSelect(path);
              }}
            >
              <td>{ch}</td>
              <td className={styles.title}>{title}</td>
              <td>{chapterStateText(row)}</td>
              <td>{grouped(words)}</td>
              <td>{moodText(row)}</td>
              <td>{LEVEL_TEXT[thrill]}</td>
              <td>{tension ?? '—'}</td>
              <td>{settledAt || '—'}</td>
              <td title={summary || undefined}>
                <span className={styles.summary}>
                  {unread.includes(ch) ? '摘要暂时读不到' : summary || '—'}
                </span>
              </td>
              {/* biome-ignore lint/a11y/useKeyWithClickEvents: only keeps the click on a button from choosing the row. */}
              <td className={styles.actions} onClick={(event) => event.stopPropagation()}>
                {state !== 'settled' && (
                  <Button size="sm" variant="ghost" title={`结算第 ${ch} 章`} onClick={settle}>
                    结算
                  </Button>
                )}
                <Button size="sm" variant="ghost" title={`在写作页打开第 ${ch} 章`} onClick={write}>
                  写作页
                </Button>
              </td>
            </tr>
          );
        })}
      </tbody>
    </table>
  );
}

const Waiting = () => (
  <div className={parts.tab} role="status" aria-label="正在读取章节">
    <div className={styles.waiting}>读取中…</div>
    <table className={`${parts.table} ${styles.table}`} aria-hidden>
      <Head />
      <tbody>
        {Array.from({ length: 8 }, (_, row) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: empty rows, each like the other.
          <tr key={row}>
            {[...HEADINGS, 'actions'].map((cell) => (
              <td key={cell}>&nbsp;</td>
            ))}
          </tr>
        ))}
      </tbody>
    </table>
  </div>
);
