import { expect, test } from 'vitest';
import { chainOf, placeAfter } from './columns';

test('a path names the folders above it', () => {
  expect(chainOf('')).toEqual(['']);
  expect(chainOf('正文/第一卷')).toEqual(['', '正文', '正文/第一卷']);
});

test.each([
  [{ op: 'rename', path: '正文', newPath: '稿' }, '正文/第一卷', '稿/第一卷'],
  [{ op: 'rename', path: '正文', newPath: '稿' }, '正文', '稿'],
  [{ op: 'rename', path: '正文', newPath: '稿' }, '正文集/一', '正文集/一'],
  [{ op: 'delete', path: '正文/第一卷' }, '正文/第一卷/甲', '正文'],
  [{ op: 'delete', path: '正文/第一卷' }, '正文', '正文'],
] as const)('after %o, whoever was in "%s" is in "%s"', (change, current, place) => {
  expect(placeAfter(change, current)).toBe(place);
});
