// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import type { CloudWriterRun } from '../../common/records/cloud-writer';
import { useCloudRun } from './use-cloud-run';

const STARTED = { id: 'run', status: 'queued' } as CloudWriterRun;

function Log() {
  return useCloudRun(STARTED)?.events.map(({ payload }) => 'text' in payload && payload.text);
}

test('what a run says last is in its log, although its end was known before', async () => {
  const events = ['第一句', '最后一句'].map((text, at) => ({ seq: at + 1, kind: 'text', payload: { text } }));
  let asked = 0;
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  vi.stubGlobal('nimbra', {
    invoke: async (channel: string, { after }: { after?: number }) => {
      if (channel === 'cloud-writer:get') return { ...STARTED, status: 'completed' };
      asked += 1;
      // The first answer was on its way when the last event came.
      return events.slice(after, asked === 1 ? 1 : 2);
    },
  });
  const page = document.createElement('div');
  const root = createRoot(page);
  await act(async () => root.render(<Log />));
  await vi.waitFor(() => expect(page.textContent).toBe('第一句最后一句'));
  act(() => root.unmount());
  vi.unstubAllGlobals();
});
