import { expect, test } from 'vitest';
import { entryAfterKey } from './VirtualEntries';

// Eleven entries; in rows of four the last row holds three.
test.each([
  ['ArrowDown', 0, 1, 1],
  ['ArrowUp', 0, 1, 0],
  ['ArrowDown', 10, 1, 10],
  ['PageDown', 2, 1, 7],
  ['PageDown', 9, 1, 10],
  ['End', 3, 1, 10],
  ['ArrowRight', 0, 1, null],
  ['ArrowRight', 3, 4, 4],
  ['ArrowDown', 1, 4, 5],
  ['ArrowDown', 7, 4, 10],
  ['ArrowDown', 9, 4, 9],
  ['ArrowUp', 2, 4, 2],
  ['ArrowUp', 9, 4, 5],
  ['Home', 9, 4, 0],
  ['a', 0, 4, null],
])('%s at %i in rows of %i leads to %s', (key, at, columns, to) => {
  expect(entryAfterKey(key, at, 11, columns, 5)).toBe(to);
});
