import { expect, test } from 'vitest';
import { fmtBytes, fmtPoints, resetHint } from './amounts';

test.each([
  [null, '0 B'],
  [999, '999 B'],
  [1_234_567, '1.2 MB'],
  [150_000, '150 KB'],
  [3.2e15, '3200 TB'],
])('fmtBytes %s', (bytes, text) => expect(fmtBytes(bytes)).toBe(text));

test.each([
  [0, '0.00 积分'],
  [0.0125, '0.0125 积分'],
  [-0.5, '-0.5000 积分'],
  [12.5, '12.50 积分'],
  ['x', '0.00 积分'],
])('fmtPoints %s', (value, text) => expect(fmtPoints(value)).toBe(text));

test('the reset time is told on this computer’s clock, when there is one', () => {
  expect(resetHint('soon')).toBe('每天美东时间 00:00 重置');
  expect(resetHint(new Date(2026, 0, 2, 5, 7).toISOString())).toBe('每天美东时间 00:00（本机 05:07）重置');
});
