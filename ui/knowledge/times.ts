/** Local date and time; a time that cannot be read stays as it came. */
export function localTime(iso: string): string {
  const time = new Date(iso);
  return Number.isNaN(time.getTime()) ? iso : time.toLocaleString('zh-CN', { hourCycle: 'h23' });
}
