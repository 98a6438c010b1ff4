import { expect, test } from 'vitest';
import { askText, promptAnswer } from './prompt';

test('a question that nobody can show is cancelled, so that its asker goes on', async () => {
  expect(await askText({ title: '新建参考库' })).toBeNull();
});

test.each([
  [' 雨夜归人 ', false, '雨夜归人'],
  ['  ', false, null],
  ['  ', true, ''],
])('confirming "%s" (blank allowed: %s) answers %s', (text, allowEmpty, answer) => {
  expect(promptAnswer(text, allowEmpty)).toBe(answer);
});
