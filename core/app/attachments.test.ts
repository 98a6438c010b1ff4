import { expect, test } from 'vitest';
import { attachmentName } from './attachments';

test.each([
  ['  C:/图\\a?.md ', 'C__图_a_.md'],
  [`${'x'.repeat(200)}.md`, `${'x'.repeat(117)}.md`],
  ['　', '附件'],
])('a file pasted as "%s" is kept as "%s"', (given, name) => {
  expect(attachmentName(given)).toBe(name);
});

test('a long Chinese name fits into a file name', () => {
  const name = attachmentName(`${'夜雨'.repeat(100)}.png`);
  expect(name).toMatch(/雨\.png$/);
  expect(Buffer.byteLength(name)).toBeLessThanOrEqual(230);
});
