// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Pushes } from '../../common/channels';
import { useApp } from '../state/app-store';
import { listenToCore } from '../window/pushes';
import type { DocumentSession } from './document-state';
import { useDocumentSession } from './use-document';

const listeners = new Map<string, Set<(payload: unknown) => void>>();
const push = <P extends keyof Pushes>(name: P, payload: Pushes[P]) => {
  for (const listener of listeners.get(name) ?? []) listener(payload);
};

let session: DocumentSession | null;

function Holder() {
  session = useDocumentSession();
  return null;
}

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('a file that changed is looked at while other books are busy, and left alone while nothing happens', async () => {
  let text = '旧';
  let path = '第1章.md';
  let looks = 0;
  vi.stubGlobal('nimbra', {
    on(name: string, listener: (payload: unknown) => void) {
      listeners.set(name, (listeners.get(name) ?? new Set()).add(listener));
      return () => listeners.get(name)!.delete(listener);
    },
    async invoke(channel: string) {
      if (channel === 'node:text') return { lines: [{ n: 1, text }], sha256: text, revisionId: text };
      if (channel !== 'node:get') return [];
      looks += 1;
      return { id: 'n', path, currentRevisionId: text };
    },
  });
  useApp.setState({ currentWorkspaceId: 'A', openNodeId: 'new:A/第1章.md', openNodePath: path });
  const stop = listenToCore();
  const root = createRoot(document.createElement('div'));
  await act(async () => root.render(<Holder />));

  /** Every engine says every few seconds where it stands. */
  const pass = async (seconds: number) => {
    for (let second = 0; second < seconds; second++) {
      for (const workspaceId of ['A', 'B', 'C']) {
        push('sync:status-changed', { workspaceId, phase: 'idle', message: '目录已是最新' } as never);
      }
      push('ws:event', { t: 'sync.changed', workspaceId: 'B' });
      await act(() => vi.advanceTimersByTimeAsync(1000));
    }
  };
  await pass(10);
  expect(looks).toBeLessThan(2);
  text = '新';
  push('ws:event', { t: 'sync.changed', workspaceId: 'A' });
  await pass(3);
  expect(session!.doc().toString()).toBe('新');
  path = '第1章 渡口.md';
  push('ws:event', { t: 'sync.changed', workspaceId: 'A' });
  await pass(3);
  // The window was opened before the service had heard of its file, and goes by its new name all the same.
  expect(useApp.getState()).toMatchObject({ openNodePath: path, openNode: { id: 'n' } });
  // What the assistant has changed in a book of this computer is read at once.
  useApp.setState({ workspaces: [{ id: 'A', hostIsMe: true, localPath: '/书' }] as never });
  text = '新的一句';
  push('agent:chat-event', { event: { type: 'change', path } } as never);
  await act(() => vi.advanceTimersByTimeAsync(0));
  expect(session!.doc().toString()).toBe('新的一句');
  act(() => root.unmount());
  stop();
});
