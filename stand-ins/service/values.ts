/** Readers for request fields: a value of the wrong type counts as missing. */

export type Fields = Readonly<Record<string, unknown>>;

export const text = (value: unknown): string => (typeof value === 'string' ? value : '');

export const flag = (value: unknown): boolean => value === true || value === 'true';

export function count(value: unknown, fallback: number, max = Number.MAX_SAFE_INTEGER): number {
  const number = typeof value === 'number' ? value : Number(text(value) || Number.NaN);
  return Number.isFinite(number) ? Math.min(max, Math.max(0, Math.floor(number))) : fallback;
}

export const numberOr = <T>(value: unknown, fallback: T): number | T =>
  typeof value === 'number' && Number.isFinite(value) ? value : fallback;

export const list = (value: unknown): readonly unknown[] => (Array.isArray(value) ? value : []);

export const texts = (value: unknown): string[] =>
  list(value).filter((one): one is string => typeof one === 'string' && one !== '');

export const fields = (value: unknown): Fields =>
  value !== null && typeof value === 'object' && !Array.isArray(value) ? (value as Fields) : {};

export interface Page<T> {
  readonly items: T[];
  readonly nextCursor: string | null;
  readonly hasMore: boolean;
  readonly total: number;
}

/** One page of a list; the cursor is the position after the last item given. */
export function pageOf<T>(rows: readonly T[], query: Fields, fallback: number, max = 500): Page<T> {
  const from = count(query.cursor, 0);
  const to = from + (count(query.limit, fallback, max) || fallback);
  const hasMore = to < rows.length;
  return {
    items: rows.slice(from, to),
    nextCursor: hasMore ? String(to) : null,
    hasMore,
    total: rows.length,
  };
}
