import type { KnowledgeBase, KnowledgeKind } from '../../common/records/knowledge';
import type { WorkspaceListItem } from '../../common/records/workspace';
import { useWriteWorkspace } from '../book/book-state';
import { useApp } from '../state/app-store';
import { Button } from '../widgets/Button';
import { EmptyState } from '../widgets/EmptyState';
import styles from './BaseList.module.css';
import { catLabel } from './categories';
import type { Center } from './center';
import { baseGroups, countCategories, kindLabel, workspaceLabel } from './center-view';
import { sizeText } from './sizes';
import { useCenter } from './use-center';

const GROUPS: Readonly<Record<KnowledgeKind, { title: string; hint: string; empty: string }>> = {
  canon: { title: '空间设定集', hint: '属于对应空间，用于保存作品设定。', empty: '还没有空间设定集' },
  reference: {
    title: '我的参考库',
    hint: '属于个人账号，可按需用于不同作品。',
    empty: '还没有个人参考库',
  },
  official: { title: '已订阅官方库', hint: '官方提供的参考资料，只读。', empty: '尚未订阅官方库' },
};

/** The knowledge bases in their groups, and below them the categories of the chosen one. */
export function BaseList({ center, onRetry }: { center: Center; onRetry: () => void }) {
  const { bases, basesFailed, baseId, mode } = useCenter(center, 'bases', 'basesFailed', 'baseId', 'mode');
  const workspaces = useApp((app) => app.workspaces);
  const { workspaceId: writtenId } = useWriteWorkspace();
  return (
    <section className={styles.pane} aria-labelledby="knowledge-bases">
      <h2 id="knowledge-bases">知识库</h2>
      {!bases && basesFailed && (
        <EmptyState kind="failed" title="知识库暂时读不到" action={<Button onClick={onRetry}>重试</Button>} />
      )}
      {!bases && !basesFailed && <p className={styles.late}>读取中…</p>}
      {bases &&
        baseGroups(bases, writtenId).map(({ kind, bases: group }) => (
          <section key={kind} className={styles.group}>
            <h3>
              {GROUPS[kind].title} <span>{group.length}</span>
            </h3>
            <p>{group.length > 0 ? GROUPS[kind].hint : GROUPS[kind].empty}</p>
            {group.map((base) => (
              <BaseChip
                key={base.id}
                base={base}
                workspaces={workspaces}
                isCurrent={base.workspaceId === writtenId}
                pressed={base.id === baseId}
                disabled={mode !== 'read' && base.id !== baseId}
                onClick={() => center.selectBase(base.id)}
              />
            ))}
          </section>
        ))}
      <CategoryNav center={center} />
    </section>
  );
}

interface BaseChipProps {
  base: KnowledgeBase;
  workspaces: readonly WorkspaceListItem[];
  /** Of the book that is being written. */
  isCurrent: boolean;
  pressed: boolean;
  disabled: boolean;
  onClick: () => void;
}

const BaseChip = ({ base, workspaces, isCurrent, pressed, disabled, onClick }: BaseChipProps) => (
  <button
    type="button"
    className={styles.base}
    aria-pressed={pressed}
    disabled={disabled}
    title={base.name}
    onClick={onClick}
  >
    <b>{base.name}</b>
    {base.kind === 'canon' && (
      <span>
        空间：{workspaceLabel(base, workspaces)}
        {isCurrent && ' · 当前'}
      </span>
    )}
    <span>
      {kindLabel(base.kind)} · {base.entryCount} 条 · {sizeText(base.contentBytes)}
    </span>
  </button>
);

function CategoryNav({ center }: { center: Center }) {
  const { rows, filter, mode } = useCenter(center, 'rows', 'filter', 'mode');
  if (rows.length === 0) return null;
  const item = (category: string | null, label: string, count: number) => (
    <button
      key={category}
      type="button"
      className={styles.category}
      aria-pressed={filter === category}
      disabled={mode !== 'read'}
      onClick={() => center.setFilter(category)}
    >
      <span>{label}</span>
      <span>{count}</span>
    </button>
  );
  return (
    <nav className={styles.group} aria-label="按分类查看条目">
      <h3>分类</h3>
      {item(null, '全部条目', rows.length)}
      {[...countCategories(rows)].map(([category, count]) => item(category, catLabel(category), count))}
    </nav>
  );
}
