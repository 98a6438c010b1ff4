import { expect, test } from 'vitest';
import { excerptOf, wordsOfSize } from './board-texts';

test.each([
  [299, ''],
  [300, '约 100 字'],
  [3000, '约 1,000 字'],
  [0, ''],
])('a file of %i bytes: %j', (bytes, text) => expect(wordsOfSize(bytes)).toBe(text));

test('an excerpt is the first written line, and never half a character', () => {
  expect(excerptOf('\n  　雨停了。 \n第二行')).toBe('雨停了。');
  expect(excerptOf('𠮷'.repeat(29))).toBe(`${'𠮷'.repeat(28)}…`);
  expect(excerptOf('\n \n')).toBe('');
});
