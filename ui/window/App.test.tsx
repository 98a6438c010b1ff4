// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { useApp } from '../state/app-store';
import { App } from './App';

vi.mock('./MainWindow', () => ({ MainWindow: () => null }));

test('a folder that was handed in stays with the core until somebody can be asked about it', async () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  const asked: string[] = [];
  vi.stubGlobal('nimbra', {
    async invoke(channel: string) {
      asked.push(channel);
      if (channel === 'sync:status' || channel === 'sync:chapter-moves') return [];
      return channel === 'binding:consume-pending' ? { path: '/书稿' } : { authenticated: false };
    },
  });
  const root = createRoot(document.createElement('div'));
  await act(async () => root.render(<App />));
  expect(useApp.getState().booted).toBe(true);
  expect(asked).not.toContain('binding:consume-pending');

  await act(async () => useApp.setState({ authenticated: true }));
  expect(useApp.getState().bindRequest).toEqual({ path: '/书稿' });
  act(() => root.unmount());
  vi.unstubAllGlobals();
});
