import { expect, test } from 'vitest';
import { STEP7_PATH } from '../book/layout';
import { previousSegment } from '../book/segment-plans';

test('a new stretch of the plan goes on from the last one before it', () => {
  const segments = [
    { path: 'a', from: 1, to: 30 },
    { path: 'c', from: 61, to: 90 },
    { path: 'b', from: 31, to: 60 },
  ];
  expect([91, 61, 31, 1].map((from) => previousSegment(segments, from))).toEqual(['c', 'b', 'a', STEP7_PATH]);
});
