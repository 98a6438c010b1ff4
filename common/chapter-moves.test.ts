import { expect, test } from 'vitest';
import { numbersAfter } from './chapter-moves';

test.each([
  [
    'one after another, from the end',
    [[['5', '6']], [['4', '5']], [['3', '4']]],
    [
      [5, 6],
      [4, 5],
      [3, 4],
    ],
  ],
  [
    'from the middle, where two share a number for a while',
    [
      [['3', '同号章节/丙']],
      [
        ['4', '同号章节/丁'],
        ['同号章节/丙', '4'],
      ],
      [['同号章节/丁', '5']],
    ],
    [
      [3, 4],
      [4, 5],
    ],
  ],
  ['there and back', [[['3', '9']], [['9', '3']]], []],
  [
    'into the place of a deleted one',
    [
      [
        ['2', '旧章资料/第002章 7'],
        ['3', '2'],
      ],
    ],
    [[3, 2]],
  ],
] as const)('chapters that were renumbered %s', (_, steps, numbers) => {
  expect([...numbersAfter(steps)]).toEqual(numbers);
});
