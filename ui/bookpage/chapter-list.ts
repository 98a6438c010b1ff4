/** Which chapters the list shows, and how their moods read. */

import type { ChapterRow } from '../book/storyline';

export const CHAPTER_FILTERS = [
  { value: 'all', label: '全部', keeps: () => true },
  { value: 'open', label: '未结算', keeps: ({ state }: ChapterRow) => state !== 'settled' },
  { value: 'pending', label: '结算待确认', keeps: ({ pending }: ChapterRow) => pending },
  { value: 'settled', label: '已结算', keeps: ({ state }: ChapterRow) => state === 'settled' },
] as const;

export type ChapterFilter = (typeof CHAPTER_FILTERS)[number]['value'];
export type ChapterOrder = 'newest' | 'oldest';

export function listChapters(
  rows: readonly ChapterRow[],
  filter: ChapterFilter,
  order: ChapterOrder,
): ChapterRow[] {
  const { keeps } = CHAPTER_FILTERS.find(({ value }) => value === filter)!;
  const step = order === 'newest' ? -1 : 1;
  return rows.filter(keeps).sort((a, b) => step * (a.ch - b.ch));
}

export const LEVEL_TEXT = ['—', '小', '中', '大'] as const;

export const moodText = ({ mood }: ChapterRow): string =>
  mood ? `${mood.tone ?? ''}·${LEVEL_TEXT[mood.level] ?? '—'}` : '—';
