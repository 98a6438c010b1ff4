import { expect, test } from 'vitest';
import { relativeTime, timeOfDay } from './time';

const at = (text: string) => new Date(text).getTime();

test.each([
  ['2026-03-10T12:00:00', '2026-03-10T12:00:59', '刚刚'],
  ['2026-03-10T12:05:00', '2026-03-10T12:00:00', '刚刚'],
  ['2026-03-10T12:00:00', '2026-03-10T12:01:01', '1 分钟前'],
  ['2026-03-10T09:00:00', '2026-03-10T12:00:00', '3 小时前'],
  ['2026-03-09T23:50:00', '2026-03-10T00:10:00', '20 分钟前'],
  ['2026-03-09T22:00:00', '2026-03-10T01:00:00', '昨天'],
  ['2026-03-04T12:00:00', '2026-03-10T01:00:00', '6 天前'],
  ['2026-03-03T12:00:00', '2026-03-10T12:00:00', '3月3日'],
  ['2025-12-31T12:00:00', '2026-03-10T12:00:00', '2025年12月31日'],
])('%s, seen at %s, was "%s"', (then, now, text) => {
  expect(relativeTime(at(then), at(now))).toBe(text);
});

test.each([0, -5, Number.NaN, null, undefined])('says nothing about the time %s', (missing) => {
  expect(relativeTime(missing)).toBe('');
});

test('the time of day is the same on every system', () => {
  expect([timeOfDay('2026-03-10T00:05:00'), timeOfDay(at('2026-03-10T19:51:30'))]).toEqual([
    '00:05',
    '19:51',
  ]);
});
