// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { fmtTraffic, shownShare } from './UsageCard';

test.each([
  { used: 0, limit: 100, percent: 0, fill: 0 },
  { used: 1, limit: 1000, percent: 0, fill: 2 },
  { used: 500, limit: 100, percent: 100, fill: 100 },
  { used: 5, limit: 0, percent: 0, fill: 2 },
])('$used of $limit', ({ used, limit, percent, fill }) => {
  const share = shownShare({ chargedBytes: used, limitBytes: limit, unlimited: false });
  expect(share).toEqual({ percent, fill });
});

test.each([
  [0, '0 KB'],
  [1_250_000, '1.3 MB'],
  [2e9, '2.00 GB'],
])('%s bytes', (bytes, text) => expect(fmtTraffic(bytes)).toBe(text));
