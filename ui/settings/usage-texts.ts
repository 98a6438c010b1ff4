import type { TrafficToday, TrafficWindow, UsageToday } from '../../common/records/usage';
import { pad2 } from '../../common/text';
import { DAY, localDay } from '../state/time';

/** A byte count in decimal units: "1.50 MB", "1.0 KB", "999 B". */
export function fmtTrafficBytes(bytes: number): string {
  if (bytes >= 1e9) return `${(bytes / 1e9).toFixed(2)} GB`;
  if (bytes >= 1e6) return `${(bytes / 1e6).toFixed(2)} MB`;
  if (bytes >= 1e3) return `${(bytes / 1e3).toFixed(1)} KB`;
  return `${bytes} B`;
}

/** A minute of the day as hours and minutes. */
const hhmm = (minute: number): string => `${pad2(Math.floor(minute / 60))}:${pad2(minute % 60)}`;

const times = (multiplierX100: number) => (multiplierX100 / 100).toFixed(1);

const windowText = ({ startMinute, endMinute, multiplierX100 }: TrafficWindow) =>
  `${hhmm(startMinute)}–${hhmm(endMinute)} ×${times(multiplierX100)}`;

export function trafficRateText({
  rawBytes,
  currentMultiplierX100,
  windows,
  peakTimezone,
}: Pick<TrafficToday, 'rawBytes' | 'currentMultiplierX100' | 'windows' | 'peakTimezone'>): string {
  const rate = `实际传输 ${fmtTrafficBytes(rawBytes)} · 当前时段按 ${times(currentMultiplierX100)} 倍计`;
  if (windows.length === 0) return rate;
  return `${rate}（${[...windows.map(windowText), peakTimezone].join('，')}）`;
}

const share = (used: number, limit: number, unlimited: boolean): number =>
  unlimited || limit <= 0 ? 0 : Math.min(100, Math.round((used / limit) * 100));

/** How much of today's allowance is used, in percent. */
export const pointsShare = ({ limitCny, remainingCny, unlimited }: UsageToday): number =>
  share(limitCny - remainingCny, limitCny, unlimited);

export const trafficShare = ({ chargedBytes, limitBytes, unlimited }: TrafficToday): number =>
  share(chargedBytes, limitBytes, unlimited);

/** The first of the last seven days, by this computer's calendar. */
export const sixDaysAgo = (now: number): string => localDay(new Date(now - 6 * DAY));
