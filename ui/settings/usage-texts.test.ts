import { expect, test } from 'vitest';
import type { TrafficToday, UsageToday } from '../../common/records/usage';
import { fmtTrafficBytes, pointsShare, sixDaysAgo, trafficRateText, trafficShare } from './usage-texts';

test.each([
  [999, '999 B'],
  [1000, '1.0 KB'],
  [1_500_000, '1.50 MB'],
  [2_345_000_000, '2.35 GB'],
])('%i bytes read %s', (bytes, text) => {
  expect(fmtTrafficBytes(bytes)).toBe(text);
});

test('the rate names the windows of the day, when there are any', () => {
  const now = { rawBytes: 10, currentMultiplierX100: 100, peakTimezone: '北京时间' };
  const windows = [
    { startMinute: 480, endMinute: 720, multiplierX100: 150 },
    { startMinute: 1200, endMinute: 1385, multiplierX100: 200 },
  ];
  expect(trafficRateText({ ...now, windows: [] })).toBe('实际传输 10 B · 当前时段按 1.0 倍计');
  expect(trafficRateText({ ...now, windows })).toContain(
    '当前时段按 1.0 倍计（08:00–12:00 ×1.5，20:00–23:05 ×2.0，北京时间）',
  );
});

test.each([
  ['counts what is gone, not what was billed', { limitCny: 10, remainingCny: 1, costCny: 3 }, 90],
  ['stays full beyond the allowance', { limitCny: 10, remainingCny: -5 }, 100],
  ['has no share of nothing', { limitCny: 0, remainingCny: 0 }, 0],
  ['has no share without a limit', { limitCny: 10, remainingCny: 0, unlimited: true }, 0],
])('the bar of the points %s', (_, usage, percent) => {
  expect(pointsShare({ unlimited: false, ...usage } as UsageToday)).toBe(percent);
});

test('the bar of the traffic follows the charged bytes', () => {
  const today = { chargedBytes: 894, rawBytes: 1, limitBytes: 1000, unlimited: false } as TrafficToday;
  expect(trafficShare(today)).toBe(89);
});

test('the week begins six days ago', () => {
  expect(sixDaysAgo(new Date(2026, 2, 3, 12).getTime())).toBe('2026-02-25');
});
