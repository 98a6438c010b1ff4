import { expect, test } from 'vitest';
import { stepTo } from './focus';

test.each([
  ['ArrowDown', -1, 0],
  ['ArrowDown', 1, 2],
  ['ArrowDown', 2, 2],
  ['ArrowUp', -1, 2],
  ['ArrowUp', 1, 0],
  ['ArrowUp', 0, 0],
  ['Home', 2, 0],
  ['End', -1, 2],
  ['a', 1, null],
])('%s from item %i of three leads to %s', (key, at, to) => {
  expect(stepTo(key, at, 3)).toBe(to);
});

test('no key leads anywhere in an empty list', () => {
  expect(stepTo('Home', -1, 0)).toBeNull();
});
