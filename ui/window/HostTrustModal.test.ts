// @vitest-environment happy-dom
import { act, createElement } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import type { TrustRequest } from '../../common/records/host';
import { HostTrustModal, withRequest } from './HostTrustModal';

test('a device waits once for each of its keys', () => {
  const request = (deviceId: string, publicKey: string) => ({ deviceId, publicKey }) as TrustRequest;
  const asked = [request('手机', 'k1'), request('手机', 'k1'), request('手机', 'k2'), request('平板', 'k1')];
  expect(asked.reduce(withRequest, [] as readonly TrustRequest[])).toEqual([asked[0], asked[2], asked[3]]);
});

test('a device that asks in the middle of a word is shown once the word stands', async () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  vi.useFakeTimers();
  let push = (_request: TrustRequest) => {};
  vi.stubGlobal('nimbra', {
    on: (_name: string, listener: typeof push) => {
      push = listener;
      return () => {};
    },
    invoke: async () => ({ pending: [] }),
  });
  const field = document.body.appendChild(document.createElement('textarea'));
  const say = (name: string) => field.dispatchEvent(new Event(name, { bubbles: true }));
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  await act(async () => root.render(createElement(HostTrustModal)));
  field.focus();
  say('compositionstart');
  await act(async () => {
    push({ deviceId: '手机', publicKey: 'k1', workspaceId: 'A' } as TrustRequest);
    vi.advanceTimersByTime(60_000);
  });
  expect(document.activeElement).toBe(field);
  say('compositionend');
  await act(async () => vi.advanceTimersByTime(2000));
  expect(document.activeElement?.getAttribute('aria-label')).toBe('要信任这台审批设备吗？');
  act(() => root.unmount());
  vi.useRealTimers();
  vi.unstubAllGlobals();
});
