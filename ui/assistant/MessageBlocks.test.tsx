// @vitest-environment happy-dom
import { renderToStaticMarkup } from 'react-dom/server';
import { expect, test } from 'vitest';
import { AgentMessageBlock } from './MessageBlocks';

const answer = { role: 'assistant', content: '好' } as const;
const a = { path: 'a.md', op: 'edit', additions: 1, deletions: 0 } as const;

test.each([
  ['nothing that the list of changes holds', ['a.md'], [a], null],
  ['what a command changed beside it', ['a.md', 'b.md', 'c.md'], [a], '改动：b.md、c.md'],
  ['no earlier name of a moved file', ['b.md', 'a.md'], [{ ...a, path: 'b.md', from: ['a.md'] }], null],
  ['all that changed where there is no such list', ['a.md', 'b.md'], undefined, '改动：a.md、b.md'],
])('below an answer stands %s', (_, changedFiles, changes, line) => {
  const page = document.createElement('div');
  page.innerHTML = renderToStaticMarkup(<AgentMessageBlock {...answer} meta={{ changedFiles, changes }} />);
  expect(page.querySelector('p[class*="meta"]')?.textContent ?? null).toBe(line);
});
