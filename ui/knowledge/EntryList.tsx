import type { KnowledgeBase, KnowledgeSearchHit } from '../../common/records/knowledge';
import { useApp } from '../state/app-store';
import { Button } from '../widgets/Button';
import { Chip } from '../widgets/Chip';
import { EmptyState } from '../widgets/EmptyState';
import { IconButton } from '../widgets/IconButton';
import { IconClose, IconPlus, IconSearch } from '../widgets/icons';
import { isEscape } from '../widgets/keys';
import { TextField } from '../widgets/TextField';
import { categoryOf, catLabel } from './categories';
import { inCategory, kindLabel, sourceLine } from './center-view';
import { EntryItem, type EntryItemState } from './EntryItem';
import styles from './EntryList.module.css';
import { EntryRows } from './EntryRows';
import { Highlighted } from './Highlighted';
import type { KnowledgePage } from './KnowledgeCenter';
import { Notice } from './Notice';
import { useCenter } from './use-center';

/** The entries of the chosen base by category, or what a search found in it. */
export function EntryList({ page: { center, changes } }: { page: KnowledgePage }) {
  const { acting, baseId, bases, entryId, mode } = useCenter(
    center,
    'acting',
    'baseId',
    'bases',
    'entryId',
    'mode',
  );
  const list = useCenter(
    center,
    'rows',
    'rowsLoading',
    'rowsFailed',
    'hits',
    'filter',
    'search',
    'searching',
    'searchFailed',
  );
  const { filter, search, searching, searchFailed } = list;
  const base = bases?.find(({ id }) => id === baseId);
  const working = mode !== 'read';
  const rows = inCategory(list.rows, filter);
  const hits = inCategory(list.hits, filter);
  const query = search.trim();
  const shown = query ? hits.length : rows.length;
  const isBusy = bases === null || list.rowsLoading || searching || searchFailed || list.rowsFailed;
  const stateOf = (id: string) => ({
    active: id === entryId,
    disabled: working && id !== entryId,
    onClick: () => center.selectEntry(id),
  });

  return (
    <section className={styles.pane} aria-label="条目">
      {base && <BaseHead base={base} />}
      <div className={styles.tools}>
        <h2>
          {filter === null ? '全部条目' : catLabel(filter)} {base && !list.rowsFailed && `（${rows.length}）`}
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
          if (isEscape(event)) center.setSearch('');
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
          {query && !searchFailed && (
            <span role="status">{searching ? '检索中…' : `${hits.length} 个结果`}</span>
          )}
          {filter !== null && (
            <Chip pressed title="清除分类筛选" onClick={() => center.setFilter(null)}>
              只看：{catLabel(filter)} ✕
            </Chip>
          )}
        </div>
      )}
      {list.rowsFailed && (
        <Notice alert action="重试读取条目" onAction={() => void center.retryRows()}>
          设定条目暂时读不到，请重试。
        </Notice>
      )}
      {searchFailed && (
        <Notice alert action="重试检索" onAction={() => center.setSearch(search)}>
          检索没有成功，请重试。
        </Notice>
      )}
      {shown === 0 && !isBusy && <NoEntries base={base} searched={query !== ''} />}
      {query !== '' && hits.length > 0 && (
        <div className={styles.list}>
          {hits.map((hit) => (
            <Hit key={hit.id} hit={hit} query={query} {...stateOf(hit.id)} />
          ))}
        </div>
      )}
      {query === '' && rows.length > 0 && (
        <EntryRows rows={list.rows} filter={filter} entryId={entryId} stateOf={stateOf} />
      )}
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

function matchPlace({ matchedIn }: KnowledgeSearchHit): string {
  if (matchedIn?.title) return '文件名';
  if (matchedIn?.content) return '正文';
  return matchedIn?.tags ? '标签' : '别名';
}

interface HitProps extends EntryItemState {
  hit: KnowledgeSearchHit;
  query: string;
}

const Hit = ({ hit, query, ...item }: HitProps) => (
  <EntryItem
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
  </EntryItem>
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
