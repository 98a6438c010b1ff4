// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, expect, test, vi } from 'vitest';
import { useMaterialLibrary } from './use-material-library';

let materials: ReturnType<typeof useMaterialLibrary>;

function Holder({ refresh }: { refresh: number }) {
  materials = useMaterialLibrary('official', true, refresh);
  return null;
}
afterEach(() => vi.unstubAllGlobals());

test('a library that was left is gone, and no failure', async () => {
  let subscribed = ['official'];
  const answers: Readonly<Record<string, (arg: { baseId: string }) => unknown>> = {
    'knowledge:bases': () => ({ items: subscribed.map((id) => ({ id, kind: 'official' })) }),
    'knowledge:entries': ({ baseId }) => {
      if (!subscribed.includes(baseId)) throw new Error('没有订阅');
      return { items: [{ id: 'e' }] };
    },
  };
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  vi.stubGlobal('nimbra', {
    invoke: async (channel: string, arg: { baseId: string }) => answers[channel]!(arg),
  });
  const root = createRoot(document.createElement('div'));
  await act(async () => root.render(<Holder refresh={0} />));
  expect(materials).toMatchObject({ entries: [{ id: 'e' }], busy: false, error: '' });
  subscribed = [];
  await act(async () => root.render(<Holder refresh={1} />));
  expect(materials).toMatchObject({ bases: [], entries: [], busy: false, error: '' });
  act(() => root.unmount());
});
