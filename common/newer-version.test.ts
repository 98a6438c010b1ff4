import { expect, test } from 'vitest';
import { isNewerVersion } from './newer-version';

test.each([
  ['1.10.0', '1.9.9', true],
  ['1.2.1', '1.2', true],
  ['2.0', '2.0.0', false],
  ['1.2.3-beta', '1.2.3', false],
  ['1.2.3', '1.3', false],
  ['', '1.0', false],
])('%s after %s: %s', (remote, local, newer) => {
  expect(isNewerVersion(remote, local)).toBe(newer);
});
