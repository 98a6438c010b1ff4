// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, expect, test, vi } from 'vitest';
import { useApp } from '../state/app-store';
import ReviewCenter from './ReviewCenter';

afterEach(() => vi.unstubAllGlobals());

test('what could not be read without the service is read once it is back, and only that', async () => {
  let isThere = false;
  let asked: string[] = [];
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  vi.stubGlobal('nimbra', {
    on: () => () => {},
    async invoke(channel: string) {
      asked.push(channel);
      if (!isThere) throw { code: 'NETWORK', message: '断网' };
      const proposal = { proposalId: 'p', shortId: 'P1', path: '一.md', addedLines: 1, removedLines: 0 };
      return channel === 'proposal:list' ? [proposal] : { items: [], total: 0, hasMore: false };
    },
  });
  useApp.setState({ currentWorkspaceId: 'w', wsState: 'connecting' });
  const page = document.createElement('div');
  const root = createRoot(page);
  const comeBack = async () => {
    asked = [];
    await act(async () => useApp.setState({ wsState: 'connecting' }));
    await act(async () => useApp.setState({ wsState: 'online' }));
  };
  const choose = (label: string) =>
    act(async () =>
      [...page.querySelectorAll<HTMLElement>('button, label')]
        .find((one) => one.textContent?.startsWith(label))!
        .click(),
    );

  await act(async () => root.render(<ReviewCenter />));
  expect(page.textContent).toContain('没能读取批注');
  isThere = true;
  await comeBack();
  expect(page.textContent).toContain('当前没有符合条件的批注');
  expect(page.textContent).toContain('待审批提案 1');
  expect(asked.toSorted()).toEqual(['annotation:list', 'proposal:list']);

  isThere = false;
  await choose('待审批提案');
  expect(page.textContent).toContain('没能读取待审批提案');
  isThere = true;
  await comeBack();
  expect(page.textContent).toContain('P1');
  await comeBack();
  expect(asked).toEqual([]);
  act(() => root.unmount());
});
