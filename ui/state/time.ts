import { pad2 } from '../../common/text';
export const DAY = 86_400_000;

/** The local midnight that begins the day of `time`. */
const startOfDay = (time: number): number => new Date(time).setHours(0, 0, 0, 0);

/** The local calendar date, as year-month-day. */
export const localDay = (date = new Date()): string =>
  `${String(date.getFullYear()).padStart(4, '0')}-${pad2(date.getMonth() + 1)}-${pad2(date.getDate())}`;

/** "08:05", on whatever clock the system shows its own. */
export const timeOfDay = (time: number | string | Date): string =>
  new Date(time).toLocaleTimeString('zh-CN', { hour: '2-digit', minute: '2-digit', hourCycle: 'h23' });

/** "2026-03-10 08:05". */
export const dayAndTime = (time: number | string | Date): string =>
  `${localDay(new Date(time))} ${timeOfDay(time)}`;

/** Local date and time to the second; a time that cannot be read stays as it came. */
export function localTime(iso: string): string {
  const time = new Date(iso);
  return Number.isNaN(time.getTime()) ? iso : time.toLocaleString('zh-CN', { hourCycle: 'h23' });
}

/** How long ago something happened, in a few words; nothing for a time that is missing. */
export function relativeTime(ts: number | null | undefined, now = Date.now()): string {
  if (!ts || !Number.isFinite(ts) || ts < 0) return '';
  const minutes = Math.floor((now - ts) / 60_000);
  if (minutes < 1) return '刚刚';
  if (minutes < 60) return `${minutes} 分钟前`;
  const days = Math.round((startOfDay(now) - startOfDay(ts)) / DAY);
  if (days <= 0) return `${Math.floor(minutes / 60)} 小时前`;
  if (days === 1) return '昨天';
  if (days < 7) return `${days} 天前`;
  const then = new Date(ts);
  const date = `${then.getMonth() + 1}月${then.getDate()}日`;
  return then.getFullYear() === new Date(now).getFullYear() ? date : `${then.getFullYear()}年${date}`;
}
