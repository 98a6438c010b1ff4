// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, expect, test, vi } from 'vitest';
import { useApp } from '../state/app-store';
import { useDashboard } from './use-dashboard';

let data: ReturnType<typeof useDashboard>;
function Holder() {
  data = useDashboard();
  return null;
}

afterEach(() => vi.unstubAllGlobals());

test('what could not be read without the service is read once it is there again', async () => {
  let isThere = false;
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  vi.stubGlobal('nimbra', {
    on: () => () => {},
    async invoke(channel: string) {
      if (!isThere) throw { code: 'NETWORK', message: '断网' };
      return channel === 'annotation:mine' ? { items: [], total: 2 } : {};
    },
  });
  useApp.setState({ wsState: 'connecting' });
  const root = createRoot(document.createElement('div'));
  await act(async () => root.render(<Holder />));
  expect(data).toMatchObject({ error: '断网', feedFailed: true, counts: null });

  isThere = true;
  await act(async () => useApp.setState({ wsState: 'online' }));
  expect(data).toMatchObject({ error: null, feedFailed: false, counts: { pending: 2, waiting: 2 } });
  act(() => root.unmount());
});
