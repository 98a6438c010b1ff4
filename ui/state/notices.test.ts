// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest';

test.each([
  ['', 1],
  ['#doc?nodeId=n1', 0],
  ['#agent-center', 0],
])('of all windows only the main one calls from the desktop (%s)', async (hash, calls) => {
  const Notification = vi.fn();
  vi.stubGlobal('Notification', Notification);
  vi.spyOn(document, 'hasFocus').mockReturnValue(false);
  location.hash = hash;
  vi.resetModules();
  const { notifyOnce } = await import('./notices');
  const { useApp } = await import('./app-store');
  notifyOnce({ key: 'k', title: '批注在等你处理', body: 'A-7', kind: 'hint' });
  expect(useApp.getState().toast?.text).toBe('批注在等你处理：A-7');
  expect(Notification).toHaveBeenCalledTimes(calls);
});
