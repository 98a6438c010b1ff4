// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { useCenterLists } from './use-center-lists';

let root: Root;
let lists: ReturnType<typeof useCenterLists>;
/** Questions for the tasks that wait for the test's answer. */
let asked: ((tasks: unknown) => void)[];

function Holder({ id }: { id: string }) {
  lists = useCenterLists(id, false);
  return null;
}
const show = (id: string) => act(async () => root.render(<Holder id={id} />));
const answer = (at: number, id: string) => act(async () => asked[at]!([{ id, status: 'queued' }]));
const ids = () => lists.tasks.map(({ id }) => id);

beforeEach(() => {
  asked = [];
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  vi.stubGlobal('nimbra', {
    invoke: async (channel: string) =>
      channel === 'agent:tasks' ? new Promise((done) => asked.push(done)) : [],
  });
  root = createRoot(document.createElement('div'));
});
afterEach(() => {
  act(() => root.unmount());
  vi.unstubAllGlobals();
});

test('a service slower than the polls still shows its tasks, in their order and of this space only', async () => {
  await show('A');
  await act(async () => void lists.reload());
  await answer(0, 'first');
  expect(ids()).toEqual(['first']);

  await act(async () => void lists.reload());
  await answer(2, 'third');
  await answer(1, 'second');
  expect(ids()).toEqual(['third']);

  await act(async () => void lists.reload());
  await show('B');
  await answer(3, 'of A');
  expect(ids()).toEqual([]);
});
