import { expect, test } from 'vitest';
import { isBatchConfirmed } from './batch-delete';

test.each([
  [20, '', true],
  [21, '', false],
  [21, ' 21 ', true],
  [21, ' ２１', true],
  [21, '021', false],
  [21, '21.0', false],
])('a batch of %i with "%s" typed', (count, typed, allowed) => {
  expect(isBatchConfirmed(count, typed)).toBe(allowed);
});
