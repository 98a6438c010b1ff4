import type { Annotation } from '../../common/records/annotation';

export type StatusFilter = 'all' | 'waiting_user' | 'pending' | 'processing' | 'resolved';

export const STATUS_TABS: readonly { readonly value: StatusFilter; readonly label: string }[] = [
  { value: 'all', label: '全部' },
  { value: 'waiting_user', label: '待你回复' },
  { value: 'pending', label: '待处理' },
  { value: 'processing', label: '云端助手处理中' },
  { value: 'resolved', label: '已解决' },
];

export function shownAnnotations(
  annotations: readonly Annotation[],
  filter: StatusFilter,
  oldestFirst: boolean,
): readonly Annotation[] {
  const direction = oldestFirst ? 1 : -1;
  return annotations
    .filter(({ status }) => filter === 'all' || status === filter)
    .toSorted((a, b) => {
      const [one, other] = [a.createdAt ?? '', b.createdAt ?? ''];
      return one === other ? 0 : one < other ? -direction : direction;
    });
}

export const countOf = (annotations: readonly Annotation[], total: number, filter: StatusFilter): number =>
  filter === 'all'
    ? Math.max(total, annotations.length)
    : annotations.filter(({ status }) => status === filter).length;

export function cardLines({ startLine, endLine }: Pick<Annotation, 'startLine' | 'endLine'>): string {
  if (startLine === 0 && endLine === 0) return '整个文件';
  return endLine > startLine ? `L${startLine}-${endLine}` : `L${startLine}`;
}
