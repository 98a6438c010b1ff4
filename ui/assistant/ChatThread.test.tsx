// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, expect, test, vi } from 'vitest';
import { useApp } from '../state/app-store';
import { ChatThread } from './ChatThread';
import { useChat } from './chat-store';

afterEach(() => vi.unstubAllGlobals());

test('the chat of a task shows how it comes on while it runs, and no other chat does', async () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  const push = useApp.getState().applyAgentTaskPush;
  const task = { taskId: 't', workspaceId: 'w' };
  push({ ...task, start: { title: '批注任务', note: '', isAutomatic: true } });
  push({ ...task, chatId: 'a' });
  useChat.setState({ wsId: 'w', activeId: 'a', messages: { a: [], b: [] } });
  const page = document.createElement('div');
  const root = createRoot(page);
  const shown = () => page.querySelector('[role="log"]') !== null;
  await act(async () => root.render(<ChatThread scopeLabel="《夜灯》" />));
  expect(shown()).toBe(true);
  await act(async () => useChat.setState({ activeId: 'b' }));
  expect(shown()).toBe(false);
  await act(async () => useChat.setState({ activeId: 'a' }));
  await act(async () => push({ ...task, done: true, ok: true }));
  expect(shown()).toBe(false);
  await act(async () => root.unmount());
});
