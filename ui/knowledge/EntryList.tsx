import type { ReactNode } from 'react';
import { useStore } from 'zustand';
import type { KnowledgeBase, KnowledgeEntryRow, KnowledgeSearchHit } from '../../common/records/knowledge';
import { useApp } from '../shell/app-store';
import { Button } from '../shell/Button';
import { Chip } from '../shell/Chip';
import { EmptyState } from '../shell/EmptyState';
import { IconButton } from '../shell/IconButton';
import { IconClose, IconPlus, IconSearch } from '../shell/icons';
import { TextField } from '../shell/TextField';
import { categoryOf, catLabel } from './categories';
import { countCategories, inCategory, kindLabel, sourceLine } from './center-view';
import styles from './EntryList.module.css';
import { Highlighted } from './Highlighted';
import type { KnowledgePage } from './KnowledgeCenter';
import { Notice } from './TargetNotice';

/** The entries of the chosen base by category, or what a search found in it. */
export function EntryList({ page: { center, changes } }: { page: KnowledgePage }) {
  const state = useStore(center.store);
  const { acting, baseId, bases, entryId, filter, mode, search, searching } = state;
  const base = bases?.find(({ id }) => id === baseId);
  const working = mode !== 'read';
  const rows = inCategory(state.rows, filter);
  const hits = inCategory(state.hits, filter);
  const query = search.trim();
  const shown = query ? hits.length : rows.length;
  const isBusy = bases === null || state.rowsLoading || searching || state.rowsFailed;
  const item = (id: string) => ({
    active: id === entryId,
    disabled: working && id !== entryId,
    onClick: () => center.selectEntry(id),
  });

  return (
    <section className={styles.pane} aria-label="条目">
      {base && <BaseHead base={base} />}
      <div className={styles.tools}>
        <h2>
          {filter === null ? '全部条目' : catLabel(filter)} （{rows.length}）
        </h2>
        <Button
          size="sm"
          icon={<IconPlus size={14} />}
          disabled={acting || working || !base?.isOwn}
          onClick={changes.startEntry}
        >
          新建条目
        </Button>
      </div>
      <TextField
        className={styles.search}
        icon={<IconSearch size={15} />}
        aria-label="搜索知识库文件名和正文"
        placeholder="快速搜索文件名和正文…"
        value={search}
        onChange={center.setSearch}
        onKeyDown={(event) => {
          if (event.key === 'Escape' && !event.nativeEvent.isComposing) center.setSearch('');
        }}
        trailing={
          search && (
            <IconButton size="sm" label="清空检索" onClick={() => center.setSearch('')}>
              <IconClose size={14} />
            </IconButton>
          )
        }
      />
      {(query || filter !== null) && (
        <div className={styles.status}>
          {query && <span role="status">{searching ? '检索中…' : `${hits.length} 个结果`}</span>}
          {filter !== null && (
            <Chip pressed title="清除分类筛选" onClick={() => center.setFilter(null)}>
              只看：{catLabel(filter)} ✕
            </Chip>
          )}
        </div>
      )}
      {state.rowsFailed && (
        <Notice alert action="重试读取条目" onAction={() => void center.retryRows()}>
          设定条目暂时读不到，请重试。
        </Notice>
      )}
      <div className={styles.list}>
        {query
          ? hits.map((hit) => <Hit key={hit.id} hit={hit} query={query} {...item(hit.id)} />)
          : [...countCategories(rows).keys()].map((category) => (
              <div key={category} className={styles.group}>
                <h3>{catLabel(category)}</h3>
                {inCategory(rows, category).map((row) => (
                  <Item key={row.id} title={row.title} facts={factsOf(row)} {...item(row.id)} />
                ))}
              </div>
            ))}
        {shown === 0 && !isBusy && <NoEntries base={base} searched={query !== ''} />}
      </div>
    </section>
  );
}

function BaseHead({ base }: { base: KnowledgeBase }) {
  const workspaces = useApp((app) => app.workspaces);
  return (
    <header className={styles.head}>
      <p title={base.name}>
        <b>{base.name}</b>
      </p>
      <span>
        {kindLabel(base.kind)} · {sourceLine(base, workspaces)}
      </span>
    </header>
  );
}

function factsOf({ tags, updatedAt, sourceKind }: KnowledgeEntryRow): string {
  const first = tags.slice(0, 2).join(' / ') || `更新 ${updatedAt.slice(0, 10)}`;
  return sourceKind === 'import' ? `${first} · 导入` : first;
}

interface ItemProps {
  title: ReactNode;
  facts: string;
  active: boolean;
  disabled: boolean;
  onClick: () => void;
  children?: ReactNode;
}

const Item = ({ title, facts, active, disabled, onClick, children }: ItemProps) => (
  <button
    type="button"
    className={styles.item}
    aria-current={active || undefined}
    disabled={disabled}
    onClick={onClick}
  >
    <b>{title}</b>
    <span>{facts}</span>
    {children}
  </button>
);

function matchPlace({ matchedIn }: KnowledgeSearchHit): string {
  if (matchedIn?.title) return '文件名';
  if (matchedIn?.content) return '正文';
  return matchedIn?.tags ? '标签' : '别名';
}

interface HitProps extends Pick<ItemProps, 'active' | 'disabled' | 'onClick'> {
  hit: KnowledgeSearchHit;
  query: string;
}

const Hit = ({ hit, query, ...item }: HitProps) => (
  <Item
    title={<Highlighted text={hit.title} query={query} />}
    facts={[matchPlace(hit), catLabel(categoryOf(hit)), ...(hit.sourcePath ? [hit.sourcePath] : [])].join(
      ' · ',
    )}
    {...item}
  >
    {hit.snippet && (
      <span className={styles.snippet}>
        <Highlighted text={hit.snippet} query={query} />
      </span>
    )}
  </Item>
);

function NoEntries({ base, searched }: { base: KnowledgeBase | undefined; searched: boolean }) {
  if (!base) return <EmptyState title="请选择知识库">从左侧选择知识库，或新建个人参考库</EmptyState>;
  if (searched) {
    return <EmptyState title="没有找到匹配内容">试试文件名、正文中的其他关键词</EmptyState>;
  }
  return (
    <EmptyState title="暂无条目">
      {base.isOwn ? '可新建条目手写内容，或从本机导入' : '这个知识库中暂无条目'}
    </EmptyState>
  );
}
