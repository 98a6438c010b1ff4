import { timeOfDay } from './time';

const UNITS = ['B', 'KB', 'MB', 'GB', 'TB'] as const;

/** A size in decimal units: "0 B", "1.2 MB", "150 KB". */
export function fmtBytes(bytes: number | null | undefined): string {
  if (!bytes) return '0 B';
  let value = bytes;
  let unit = 0;
  while (value >= 1000 && unit < UNITS.length - 1) {
    value /= 1000;
    unit += 1;
  }
  return `${value.toFixed(unit === 0 || value >= 100 ? 0 : 1)} ${UNITS[unit]}`;
}

/** "12,345". */
export const grouped = (count: number): string => count.toLocaleString('en-US');

/** An amount of service points; small amounts keep four decimals. */
export function fmtPoints(value: unknown): string {
  const points = Number(value) || 0;
  const small = points !== 0 && Math.abs(points) < 1;
  return `${points.toFixed(small ? 4 : 2)} 积分`;
}

/** When the daily quotas start anew. */
export function resetHint(resetAtUtc?: string | number | null): string {
  const at = new Date(resetAtUtc ?? Number.NaN);
  if (Number.isNaN(at.getTime())) return '每天美东时间 00:00 重置';
  return `每天美东时间 00:00（本机 ${timeOfDay(at)}）重置`;
}
