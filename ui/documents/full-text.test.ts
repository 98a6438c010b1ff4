import { expect, test } from 'vitest';
import type { Invoke } from '../state/request';
import { fileViewOf, loadFullText } from './full-text';

test.each([
  ['正文/Chapter.MD', 'text'],
  ['', 'text'],
  ['cover.PNG', 'image'],
  ['README', 'other'],
  ['.env', 'other'],
])('%s is shown as %s', (path, view) => expect(fileViewOf(path)).toBe(view));

const page = (from: number, texts: readonly string[], truncated: boolean, rest = {}) => ({
  revisionId: 'r1',
  revNo: 1,
  sha256: 'a',
  lineCount: 3,
  lines: texts.map((text, at) => ({ n: from + at, text })),
  truncated,
  toLine: from + texts.length - 1,
  ...rest,
});

const reading = (...pages: unknown[]) => {
  const asked: unknown[] = [];
  const invoke = (async (_channel: string, arg: unknown) => {
    asked.push(arg);
    return pages.shift();
  }) as unknown as Invoke;
  return { asked, text: loadFullText(invoke, 'n') };
};

test('a text comes in pages of one revision, with the blank line that ends it', async () => {
  const { asked, text } = reading(page(1, ['甲', '乙'], true), page(3, [''], false));
  expect(await text).toEqual({ text: '甲\n乙\n\n', sha256: 'a', revisionId: 'r1', revNo: 1 });
  expect(asked[1]).toEqual({ nodeId: 'n', fromLine: 3, toLine: 0, revisionId: 'r1' });
});

test.each([
  ['ends early', page(3, [], false)],
  ['changes between two pages', page(3, ['丙'], false, { sha256: 'b' })],
])('a text that %s is no text to edit', (_how, second) =>
  expect(reading(page(1, ['甲', '乙'], true), second).text).rejects.toThrow(/请重试/),
);
