// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, expect, test, vi } from 'vitest';
import { AgentChangeSummary } from './AgentChangeSummary';

afterEach(() => vi.unstubAllGlobals());

test('an undo that put the files back and failed afterwards offers the way forward, not the same step again', async () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  vi.stubGlobal('nimbra', {
    async invoke(channel: string) {
      if (channel === 'local-agent:rewind-apply') throw { code: 'INTERNAL', message: '文件已写入，但…' };
      return { direction: 'undo', plan: { safe: [{ rel: 'a.md', action: 'restore' }], unsafe: [] } };
    },
  });
  const box = document.createElement('div');
  const root = createRoot(box);
  const onError = vi.fn();
  const show = (state: 'applied' | 'reverted') =>
    act(async () =>
      root.render(
        <AgentChangeSummary
          chatId="c"
          changes={[{ path: 'a.md', op: 'edit', additions: 1, deletions: 0 }]}
          rewind={{ id: 'r', state }}
          busy={false}
          onReveal={() => {}}
          onDone={() => {}}
          onError={onError}
        />,
      ),
    );
  const buttons = () => [...box.querySelectorAll('button')];
  const press = (text: string) =>
    act(async () =>
      buttons()
        .find(({ textContent }) => textContent === text)!
        .click(),
    );

  await show('applied');
  await press('撤销');
  await press('撤销文件');
  expect(onError).toHaveBeenCalledWith('文件已写入，但…');
  await show('reverted');
  expect(buttons().map(({ textContent }) => textContent)).toEqual(['1 个文件已更改+1 −0', '重新应用']);
  await act(async () => root.unmount());
});
