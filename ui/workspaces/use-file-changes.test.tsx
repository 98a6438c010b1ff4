// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, expect, test, vi } from 'vitest';
import { useApp } from '../state/app-store';
import { type FileChanges, useFileChanges } from './use-file-changes';

let changes: FileChanges;
function Browser() {
  changes = useFileChanges();
  return changes.confirm.bar;
}

afterEach(() => vi.unstubAllGlobals());

test('a question about a file ends with the book that the file is in', async () => {
  const asked: string[] = [];
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  vi.stubGlobal('nimbra', {
    on: () => () => {},
    invoke: async (channel: string) => void asked.push(channel),
  });
  useApp.setState({ currentWorkspaceId: '第一本' });
  const page = document.createElement('div');
  const root = createRoot(page);
  await act(async () => root.render(<Browser />));
  let removed!: Promise<void>;
  await act(async () => {
    removed = changes.removeNode({ id: 'n1', path: '第1章.md' });
  });
  expect(page.textContent).toContain('第1章.md');
  await act(async () => useApp.setState({ currentWorkspaceId: '第二本' }));
  await removed;
  expect([page.textContent, asked]).toEqual(['', []]);
  act(() => root.unmount());
});
