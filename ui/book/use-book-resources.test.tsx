// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { invalidateBookResources } from './resources';
import { treeOf } from './testing';
import { useBookResources } from './use-book-resources';

/** Readings of the book's tree: each reading of its resources asks for it once. */
let trees = 0;
let isDown = false;

const core = {
  on: () => () => {},
  async invoke(channel: string) {
    if (channel !== 'node:tree') return { items: [] };
    trees += 1;
    if (isDown) throw { code: 'NETWORK', message: '断开' };
    return treeOf({ '正文/第001章.md': '字' });
  },
};

type Held = ReturnType<typeof useBookResources>;
const held: Held[] = [];
function Screen({ id, at }: { id: string; at: number }) {
  held[at] = useBookResources(id);
  return null;
}

let root: Root;
const draw = (id: string, screens: number) =>
  act(async () =>
    root.render(Array.from({ length: screens }, (_, at) => <Screen key={String(at)} id={id} at={at} />)),
  );
/** Until every screen has what it waits for. */
async function settled() {
  do await act(() => new Promise((done) => setTimeout(done, 10)));
  while (held.some(({ loading }) => loading));
}

beforeEach(() => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  vi.stubGlobal('nimbra', core);
  [trees, isDown] = [0, false];
  held.length = 0;
  root = createRoot(document.createElement('div'));
});
afterEach(() => {
  act(() => root.unmount());
  vi.unstubAllGlobals();
});

test('screens of the same book share one reading, and all read again after a change', async () => {
  await draw('A', 3);
  await settled();
  expect(held.map(({ res }) => res?.rows.length)).toEqual([1, 1, 1]);
  expect(trees).toBe(1);
  await act(async () => invalidateBookResources('A'));
  await settled();
  expect(trees).toBe(2);
});

test('a failed reading keeps what was read, but never for another book', async () => {
  await draw('B', 1);
  await settled();
  isDown = true;
  await act(async () => held[0]!.refresh());
  await settled();
  expect(held[0]).toMatchObject({ readFailed: true, res: { workspaceId: 'B' } });
  await draw('C', 1);
  expect(held[0]!.res).toBeNull();
  await settled();
  expect(held[0]).toMatchObject({ readFailed: true, res: null });
});
