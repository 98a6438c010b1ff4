import { describe, expect, it } from 'vitest';
import {
  applyEdits,
  applyLineEnding,
  countLines,
  extOfPath,
  isTextExt,
  splitLines,
  unifiedDiff,
} from './text';

const lines = (count: number, change: (line: number) => string = String) =>
  Array.from({ length: count }, (_, at) => change(at + 1)).join('\n');

it('counts and splits lines whatever ends them', () => {
  expect(['', '\n', 'a', 'a\n', 'a\r\nb\rc\n\n', 'a\r'].map(countLines)).toEqual([0, 1, 1, 1, 4, 1]);
  expect(splitLines('a\r\nb\rc\n')).toEqual(['a', 'b', 'c', '']);
});

it('stamps a line ending and leaves a lone CR alone', () => {
  expect(applyLineEnding('a\r\nb\nc\rd', 'crlf')).toBe('a\r\nb\r\nc\rd');
  expect(applyLineEnding('a\r\nb\nc\rd', 'mixed')).toBe('a\nb\nc\rd');
});

it('finds the extension of the last segment', () => {
  expect(['dir/Chapter.MD', 'dir/README', 'dir.x/README', 'a.tar.gz'].map(extOfPath)).toEqual([
    'md',
    '',
    '',
    'gz',
  ]);
  expect(['YAML', 'conf', 'docx', ''].map(isTextExt)).toEqual([true, true, false, false]);
});

describe('applyEdits', () => {
  it.each([
    [
      'replaces, in the line numbers of the old text',
      'a\nb\nc\n',
      [
        [1, 1, 'A\nA2'],
        [3, 3, 'C'],
      ],
      'A\r\nA2\r\nb\nC\r\n',
    ],
    ['keeps an open end', 'a\nb', [[2, 2, 'B\n']], 'a\nB'],
    ['inserts before a line', 'a\nb', [[2, 1, 'x']], 'a\nx\r\nb'],
    ['appends after an open end', 'a\nb', [[3, 2, 'x']], 'a\nb\r\nx'],
    ['adds nothing where nothing is inserted', 'a\nb', [[3, 2, '']], 'a\nb'],
    ['deletes every line', 'a\nb\n', [[1, 2, undefined]], ''],
    ['fills the empty text', '', [[1, 1, 'x\ny']], 'x\r\ny'],
    [
      'applies edits of one place in the given order',
      'a\n',
      [
        [1, 0, '1'],
        [1, 0, '2'],
      ],
      '2\r\n1\r\na\n',
    ],
  ] as const)('%s', (_, text, edits, expected) => {
    const given = edits.map(([startLine, endLine, replacement]) => ({ startLine, endLine, replacement }));
    expect(applyEdits(text, given, 'crlf')).toBe(expected);
  });

  it.each([
    [0, 0],
    [1, 3],
    [4, 3],
    [2, 0],
    [Number.NaN, 1],
  ])('refuses %d-%d in a text of two lines', (startLine, endLine) => {
    const message = `行区间越界（文件共 2 行）：${startLine}-${endLine}`;
    expect(() => applyEdits('a\nb\n', [{ startLine, endLine }], 'lf')).toThrow(
      expect.objectContaining({ name: 'HostError', code: 'INVALID_ARGUMENT', message }),
    );
  });
});

describe('unifiedDiff', () => {
  it('shows one hunk with three lines around the change', () => {
    const changed = lines(20, (line) => (line === 10 ? '十' : String(line)));
    expect(unifiedDiff(lines(20), changed.replaceAll('\n', '\r\n'), '旧', '新')).toEqual({
      diff: '--- 旧\n+++ 新\n@@ -7,7 +7,7 @@\n 7\n 8\n 9\n-10\n+十\n 11\n 12\n 13\n',
      added: 1,
      removed: 1,
    });
    expect(unifiedDiff('a\r\n', 'a\n')).toEqual({ diff: '', added: 0, removed: 0 });
  });

  it('keeps common lines between changes, and drops before it adds', () => {
    expect(unifiedDiff('a\nb\nc\nd', 'x\nb\ny\nd\ne').diff).toBe(
      '--- a\n+++ b\n@@ -1,4 +1,5 @@\n-a\n+x\n b\n-c\n+y\n d\n+e\n',
    );
  });

  it('replaces the whole middle once the table would grow too large', () => {
    const before = `${lines(2001)}\nb`;
    const diff = unifiedDiff(`x\n${before}`, `y\n${before}`.replace(/b$/, 'c'));
    expect([diff.removed, diff.added]).toEqual([2003, 2003]);
    expect(unifiedDiff(`x\n${lines(1998)}\nb`, `y\n${lines(1998)}\nc`)).toMatchObject({
      removed: 2,
      added: 2,
    });
  });
});
