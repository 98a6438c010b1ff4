// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { useApp } from '../state/app-store';
import { BindRequestModal } from './BindRequestModal';

const WARNING = '已经在用这里的文件';

test('only another book in the folder is warned of, not the one that is being bound to it', async () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  const scan = { localPath: '/书/夜雨', dirs: 1, files: 12, bytes: 9, skipped: [] };
  vi.stubGlobal('nimbra', { invoke: async () => scan });
  const list = (localPath: string | null, name: string) =>
    act(async () => useApp.setState({ workspaces: [{ id: 'w1', name, localPath }] as never }));
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  await list(null, '夜雨');
  await act(async () => root.render(<BindRequestModal />));
  await act(async () => useApp.setState({ bindRequest: { path: '/书/夜雨' } }));
  const rows = [...document.querySelectorAll('button')];
  await act(async () => rows.find((row) => row.textContent?.includes('夜雨'))!.click());
  // The core says so as soon as it begins to look through the folder.
  await list('/书/夜雨', '夜雨');
  expect(document.body.textContent).toContain('发现 1 个文件夹、12 个文件');
  expect(document.body.textContent).not.toContain(WARNING);

  await act(async () => useApp.setState({ bindRequest: { path: '/书/夜雨' } }));
  expect(document.body.textContent).toContain(`《夜雨》${WARNING}`);
  act(() => root.unmount());
  vi.unstubAllGlobals();
});
