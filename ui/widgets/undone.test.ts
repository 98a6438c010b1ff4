import { expect, test } from 'vitest';
import { endOfUndone } from './undone';

test.each([
  [
    'a word is gone, and the text behind it is not for the next one',
    '灯笼停住了打灯笼的',
    '灯笼打灯笼的',
    2,
    6,
    2,
  ],
  ['a word at the end', '灯笼停住了', '灯笼', 2, 2, 2],
  ['what a word had replaced is selected as before, and no more', '灯笼停住的人', '灯笼打更的人', 2, 6, 4],
  ['a typed letter had replaced it', '灯笼a的人', '灯笼打更的人', 2, 4, 4],
  ['what was deleted is back', '灯笼的人', '灯笼打更的人', 2, 4, 4],
  ['the same character again and again', '山山山山', '山山山', 1, 3, 1],
])('%s', (_, before, after, start, end, expected) => {
  expect(endOfUndone(before, after, start, end)).toBe(expected);
});
