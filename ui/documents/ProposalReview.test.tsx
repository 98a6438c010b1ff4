// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, expect, test, vi } from 'vitest';
import { useApp } from '../state/app-store';
import { ProposalReview } from './ProposalReview';

afterEach(() => vi.unstubAllGlobals());

test('a list that could not be read is not shown as an empty one, an outdated proposal says so, and a decided one leaves the list all the same', async () => {
  let isOnline = false;
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  vi.stubGlobal('nimbra', {
    on: () => () => {},
    async invoke(channel: string) {
      if (channel === 'proposal:diff') return { diff: '+新的一行', stale: true };
      if (channel !== 'proposal:list') return {};
      if (!isOnline) throw new Error('网络连接失败');
      return [{ proposalId: 'p', shortId: 'P1', path: '正文/第001章.md', addedLines: 1, removedLines: 0 }];
    },
  });
  useApp.setState({ currentWorkspaceId: 'w' });
  const page = document.createElement('div');
  const root = createRoot(page);
  const press = (label: string) =>
    act(async () => [...page.querySelectorAll('button')].find((one) => one.textContent === label)!.click());

  await act(async () => root.render(<ProposalReview />));
  expect(page.textContent).toContain('没能读取待审批提案');
  isOnline = true;
  await press('重试');
  await press('查看差异');
  expect(page.textContent).toContain('文件在提案生成后被改过，提案已失效');
  isOnline = false;
  await press('批准并写入');
  expect(page.textContent).not.toContain('P1');
  act(() => root.unmount());
});
