// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, expect, test, vi } from 'vitest';
import type { AskedFor } from './result-wait';
import { useIsOnlyAnswered } from './WaitingForResult';

afterEach(() => vi.unstubAllGlobals());

let isAnswered: boolean;
function Page({ record }: { record: AskedFor }) {
  isAnswered = useIsOnlyAnswered('w', record);
  return null;
}

test('that the assistant has only talked is said of the question that it answered, and of no later one', async () => {
  const path = '立项规划/第1步.md';
  let isAway = false;
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  vi.stubGlobal('nimbra', {
    on: () => () => {},
    async invoke(channel: string) {
      if (isAway) throw new Error('offline');
      if (channel === 'local-agent:status') return { running: [] };
      if (channel === 'local-agent:chats') return [{ id: 'c', updated_at: 10 }];
      if (channel === 'file:read') return { text: '' };
      return [
        { role: 'user', content: `写进 ${path}`, created_at: 5 },
        { role: 'assistant', content: '先问一句', created_at: 10 },
      ];
    },
  });
  const root = createRoot(document.createElement('div'));
  const show = (at: number) => act(async () => root.render(<Page record={{ path, baseHash: 0, at }} />));
  await show(1);
  expect(isAnswered).toBe(true);
  isAway = true;
  await show(20);
  expect(isAnswered).toBe(false);
  act(() => root.unmount());
});
