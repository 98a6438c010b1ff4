import type { KnowledgeBase, KnowledgeEntryRow, KnowledgeKind } from '../../common/records/knowledge';
import type { WorkspaceListItem } from '../../common/records/workspace';
import { canonBaseOf } from '../book/book-records';
import { catColor, categoryOf } from './categories';

/** The bases by kind; the setting collection of the written book stands first. */
export function baseGroups(bases: readonly KnowledgeBase[], writtenId: string | null) {
  const current = canonBaseOf(bases, writtenId);
  const rest = bases.filter((base) => base !== current);
  return (['canon', 'reference', 'official'] as const).map((kind) => {
    const group = rest.filter((base) => base.kind === kind);
    return { kind, bases: kind === 'canon' && current ? [current, ...group] : group };
  });
}

export function kindLabel(kind: KnowledgeKind): string {
  switch (kind) {
    case 'official':
      return '官方库';
    case 'canon':
      return '设定集';
    default:
      return '参考库';
  }
}

type Workspaces = readonly Pick<WorkspaceListItem, 'id' | 'name'>[];

export function workspaceLabel({ workspaceId }: KnowledgeBase, workspaces: Workspaces): string {
  if (!workspaceId) return '未关联空间';
  return workspaces.find(({ id }) => id === workspaceId)?.name ?? '空间信息暂不可用';
}

/** Whose a base is, and whether it may be changed. */
export function sourceLine(base: KnowledgeBase, workspaces: Workspaces): string {
  const permission = base.isOwn ? '可编辑' : '只读';
  switch (base.kind) {
    case 'canon':
      return `空间：${workspaceLabel(base, workspaces)} · ${permission}`;
    case 'official':
      return `官方提供 · ${permission}`;
    default:
      return `个人账号资料 · ${permission}`;
  }
}

type Rows = readonly KnowledgeEntryRow[];

/** The categories in use, in the order in which they first appear. */
export function countCategories(rows: Rows): Map<string, number> {
  const counts = new Map<string, number>();
  for (const row of rows) counts.set(categoryOf(row), (counts.get(categoryOf(row)) ?? 0) + 1);
  return counts;
}

export const inCategory = <Row extends { readonly category: string }>(
  rows: readonly Row[],
  filter: string | null,
): readonly Row[] => (filter === null ? rows : rows.filter((row) => categoryOf(row) === filter));

export interface CategoryTile {
  readonly key: string;
  /** Bytes; at least one, so that an empty category can be seen. */
  readonly value: number;
  readonly count: number;
  readonly color: string;
}

export const categoryTiles = (rows: Rows): CategoryTile[] =>
  [...countCategories(rows)].map(([key, count]) => ({
    key,
    value: Math.max(1, bytesOf(inCategory(rows, key))),
    count,
    color: catColor(key),
  }));

export const bytesOf = (rows: Rows): number =>
  rows.reduce((sum, { contentBytes }) => sum + (contentBytes ?? 0), 0);
