import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { readLocalTextPage, snippetFor } from './text-page';

const dir = mkdtempSync(join(tmpdir(), 'page-'));
const file = join(dir, 'a.md');
afterAll(() => rmSync(dir, { recursive: true }));

const FIVE = '一\n二\r\n三\n四\n五\n';
const LONG = '雨\r\n'.repeat(20_001);

test.each([
  [1, 0, FIVE, { lineCount: 5, toLine: 5, truncated: false, lineEnding: 'lf' }, 5],
  [2, 3, FIVE, { fromLine: 2, toLine: 3, truncated: false }, 2],
  [9, 0, FIVE, { fromLine: 9, toLine: 8, truncated: false }, 0],
  [1, 0, '', { lineCount: 0, fromLine: 1, toLine: 0, truncated: false }, 0],
  [1, 0, LONG, { toLine: 20_000, truncated: true, lineEnding: 'crlf' }, 20_000],
  [2, 0, LONG, { toLine: 20_001, truncated: false }, 20_000],
])('a page from line %d to %d', async (from, to, text, expected, count) => {
  writeFileSync(file, text);
  const page = await readLocalTextPage(file, { nodeId: 'n', path: 'a.md' }, from, to);
  expect(page).toMatchObject({ ...expected, nodeId: 'n', revisionId: '', revNo: 0 });
  expect(page.lines.map(({ n }) => n)).toEqual(Array.from({ length: count }, (_, at) => from + at));
});

test.each([
  [2, 3, '二\n三', '', '四\n五'],
  [4, 4, '四', '一\n二\n三', '五'],
  [5, 9, '五', '二\n三\n四', ''],
])('lines %d to %d and what stands around them', (start, end, quote, prefixText, suffixText) => {
  expect(snippetFor(['一', '二', '三', '四', '五'], start, end)).toEqual({ quote, prefixText, suffixText });
});
