import { expect, test } from 'vitest';
import { catColor, catLabel } from './categories';
import { highlightMatch } from './highlight';
import { textOn, treemap } from './treemap';

const sized = (...values: number[]) => values.map((value, key) => ({ key, value }));
const rects = (values: number[], width = 1000, height = 240) =>
  treemap(sized(...values), width, height).map(({ key, x, y, w, h }) => [key, x, y, w, h].map(Math.round));

test('areas follow the values, the largest first, cut along the longer side', () => {
  expect(rects([1, 3])).toEqual([
    [1, 0, 0, 750, 240],
    [0, 750, 0, 250, 240],
  ]);
  expect(rects([5, 5, 5])).toEqual([
    [0, 0, 0, 333, 240],
    [1, 333, 0, 333, 240],
    [2, 667, 0, 333, 240],
  ]);
  expect(rects([7])).toEqual([[0, 0, 0, 1000, 240]]);
  expect(rects([0, 0, 0], 300, 100)).toEqual([
    [0, 0, 0, 100, 100],
    [1, 100, 0, 100, 100],
    [2, 200, 0, 100, 100],
  ]);
  expect(rects([])).toEqual([]);
  const areas = treemap(sized(90, 4, 3, 2, 1), 1000, 240).map(({ w, h }) => Math.round((w * h) / 2400));
  expect(areas).toEqual([90, 4, 3, 2, 1]);
});

test('text on a category can be read', () => {
  const dark = 'world character outline chapter glossary scene dialogue case method material trope';
  const white = 'position idea faction topic hook prose edit ops style persona';
  expect([...new Set(dark.split(' ').map((key) => textOn(catColor(key))))]).toEqual(['#1F2937']);
  expect([...new Set(white.split(' ').map((key) => textOn(catColor(key))))]).toEqual(['#FFFFFF']);
});

test('categories that nobody knows are shown by their key', () => {
  expect([catLabel('trope'), catLabel('constructor'), catColor('constructor')]).toEqual([
    '网文梗',
    'constructor',
    '#94A3B8',
  ]);
});

test('matches are marked whatever their letter case, in the text as it is written', () => {
  expect(highlightMatch('xaBcab', ' AB ')).toEqual(['x', { hit: 'aB' }, 'c', { hit: 'ab' }]);
  // The capital with a dot becomes two characters in lower case.
  expect(highlightMatch('İİ夜雨', '夜雨')).toEqual(['İİ', { hit: '夜雨' }]);
  expect(highlightMatch('aaa', 'aa')).toEqual([{ hit: 'aa' }, 'a']);
  expect(highlightMatch('夜雨', 'x')).toEqual(['夜雨']);
  expect(highlightMatch('夜雨', '  ')).toBe('夜雨');
  expect(highlightMatch('', 'x')).toBeNull();
});
