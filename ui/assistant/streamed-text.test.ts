import { marked } from 'marked';
import { expect, test } from 'vitest';
import { advanceStream, NOTHING_STREAMED } from './streamed-text';

const LINE = '雨'.repeat(160);

const TEXTS: Readonly<Record<string, string>> = {
  prose: `${LINE}\n\n`.repeat(40),
  'a long list': `开头\n\n${`1. ${LINE}\n\n   继续\n\n`.repeat(12)}${LINE}\n\n收尾`,
  'code with blank lines': `开头\n\n\`\`\`md\n${`${LINE}\n\n# 不是标题\n\n`.repeat(12)}\`\`\`\n\n# 标题\n\n${LINE}`,
  'a table and a quotation': `开头\n\n| 章 | 字 |\n|---|---|\n${'| 一 | 二 |\n'.repeat(200)}\n> ${LINE}\n>\n> 引\n\n${LINE}`,
};

test.each(Object.entries(TEXTS))('%s reads the same in pieces as in one', (_name, text) => {
  let stream = NOTHING_STREAMED;
  for (let end = 0; end < text.length; end += 37) stream = advanceStream(stream, text.slice(0, end));
  stream = advanceStream(stream, text);
  const pieces = [...stream.settled, text.slice(stream.length)];
  const html = (source: string) => marked.parse(source, { async: false, breaks: true }).trim();
  expect(pieces.length).toBeGreaterThan(1);
  expect(pieces.map(html).join('\n') === html(text)).toBe(true);
});
