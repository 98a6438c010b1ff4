// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, expect, test, vi } from 'vitest';
import AgentCenter from './AgentCenter';

afterEach(() => vi.unstubAllGlobals());

test('the chosen tasks are still chosen after a look at another tab', async () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  vi.stubGlobal('nimbra', { invoke: async () => [], on: () => () => {} });
  const page = document.createElement('div');
  const root = createRoot(page);
  await act(async () => root.render(<AgentCenter />));
  const press = (text: string) =>
    act(async () =>
      [...page.querySelectorAll('button')].find(({ textContent }) => textContent?.includes(text))!.click(),
    );
  await press('任务执行流');
  await press('异常失败');
  await press('提示词模板库');
  await press('任务执行流');
  expect(page.querySelector('[aria-pressed="true"]')?.textContent).toContain('异常失败');
  await act(async () => root.unmount());
});
