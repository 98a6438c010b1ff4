import { expect, test } from 'vitest';
import { togglePick } from './picks';

test.each([
  [undefined, 'a', 2, ['a']],
  [['a', 'b'], 'c', 2, ['b', 'c']],
  [['a', 'b'], 'a', 2, ['b']],
  [['a'], 'b', undefined, ['a', 'b']],
])('%j with %s, at most %s: %j', (picked, one, most, left) =>
  expect(togglePick(picked, one, most)).toEqual(left),
);
