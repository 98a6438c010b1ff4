import { expect, test } from 'vitest';
import type { AnnotationCreateResult } from '../../common/records/annotation';
import { composeTarget, createdText, draftOf } from './compose';
import { hashParams } from './hash-params';
import { type PickedLines, pickLine, referenceQuote, withQuote } from './reference-quote';
import { textNow } from './seen-lines';

test('the address says what is annotated', () => {
  const at = (more: string) =>
    composeTarget(hashParams(`#compose?nodeId=n&path=${encodeURIComponent('正文/第 1 章.md')}&${more}`));
  expect(at('start=0&end=x').lines).toEqual({ start: 1, end: 1 });
  expect(at('start=4&end=9&whole=1')).toMatchObject({ name: '第 1 章.md', lines: null });
  expect(composeTarget({})).toMatchObject({ fileId: '', name: '未命名文件' });
});

test('of a file on another computer only the annotated lines are fetched', async () => {
  const lines = ['一', '二', '三', '四'].map((text, at) => ({ n: at + 1, text }));
  const sent: string[] = [];
  const invoke = async (_: string, { fromLine, toLine }: { fromLine: number; toLine: number }) => {
    const page = lines.slice(fromLine - 1, toLine);
    sent.push(...page.map(({ text }) => text));
    return { lines: page, truncated: page.length > 2 };
  };
  expect(await textNow(invoke as never, 'n', { start: 2, end: 3 })).toBe('二\n三');
  expect(sent).toEqual(['二', '三']);
  expect(await textNow(invoke as never, 'n', { start: 1, end: 4 })).toBeNull();
});

test('an annotation takes model and skills along only with the assistant', () => {
  const target = composeTarget({ nodeId: 'n', start: '4', end: '9' });
  const form = { body: '  改短', priority: 'high', assign: true, model: 'p/m', skillIds: ['s'] } as const;
  const lines = { fileId: 'n', startLine: 4, endLine: 9, body: '  改短', priority: 'high' };
  expect(draftOf(target, form)).toEqual({
    ...lines,
    assignToAgent: true,
    executor: 'desktop',
    model: 'p/m',
    skillIds: ['s'],
  });
  expect(draftOf(target, { ...form, assign: false })).toEqual({
    ...lines,
    assignToAgent: false,
    executor: 'client',
  });
  const created = { annotation: {} } as AnnotationCreateResult;
  expect(createdText(created, form)).toBe('批注已提交，但未交给云端助手：服务端未投递');
  expect(createdText({ ...created, agentTask: { id: 't' } }, form)).toBe('批注已提交，云端助手正在处理（m）');
});

test('a reference is quoted a blank line below the comment', () => {
  const path = '设定/人物.md';
  const lines = { kind: 'lines', path, start: 3, end: 4, texts: ['A', 'B'] } as const;
  expect(referenceQuote(lines)).toBe('> 📌 引用代码段: `设定/人物.md` (第 3-4 行):\n> 3: A\n> 4: B\n');
  expect(referenceQuote({ ...lines, end: 3, texts: ['A'] })).toContain('(第 3 行):\n> 3: A\n');
  const folder = referenceQuote({ kind: 'folder', path: '设定' });
  expect(withQuote('看这里\n\n', folder)).toBe('看这里\n\n> 📂 引用目录: `设定/`\n');
  expect(withQuote('', folder)).toBe(folder);
});

test('lines are picked with two presses, in either direction', () => {
  const presses = [7, 3, 10, 12, 5, 5];
  const ranges: string[] = [];
  presses.reduce<PickedLines | null>((picked, line) => {
    const next = pickLine(picked, line);
    ranges.push(`${next.start}-${next.end}`);
    return next;
  }, null);
  expect(ranges).toEqual(['7-7', '3-7', '10-10', '10-12', '5-5', '5-5']);
});
