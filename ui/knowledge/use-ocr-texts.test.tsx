// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { useOcrTexts } from './use-ocr-texts';

let root: Root;
let list: ReturnType<typeof useOcrTexts>;
let asked: { arg: { page: number; q?: string }; answer: (page: unknown) => void }[];

function Holder({ q }: { q: string }) {
  list = useOcrTexts({ q, keep: ({ id }) => id === 'kept' });
  return null;
}
const show = (q: string) => act(async () => root.render(<Holder q={q} />));
const page = (total: number, ...ids: string[]) => ({ total, items: ids.map((id) => ({ id })) });
const ids = () => list.texts.map(({ id }) => id);
const twenty = Array.from({ length: 20 }, (_, at) => `${at}`);

beforeEach(() => {
  asked = [];
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  vi.stubGlobal('nimbra', {
    invoke: (_: string, arg: { page: number }) => new Promise((answer) => asked.push({ arg, answer })),
  });
  root = createRoot(document.createElement('div'));
});
afterEach(() => {
  act(() => root.unmount());
  vi.unstubAllGlobals();
});

test('only the answer to the latest search shows, and what is selected stays', async () => {
  await show('江');
  await act(async () => void list.reload());
  await act(async () => asked[0]!.answer(page(2, 'kept', 'a')));
  await act(async () => void list.reload());
  await show('夜');
  await act(async () => void list.reload());
  await act(async () => asked[2]!.answer(page(1, 'b')));
  await act(async () => asked[1]!.answer(page(2, 'kept', 'a')));
  expect(ids()).toEqual(['kept', 'b']);
});

test('a list that moved while it was read ends with its last page', async () => {
  await show('');
  await act(async () => void list.reload());
  await act(async () => asked[0]!.answer(page(22, ...twenty)));
  expect(list.hasMore).toBe(true);
  // Two new texts have pushed the last ones on: the second page repeats what is there.
  await act(async () => void list.loadMore());
  expect(asked[1]!.arg.page).toBe(2);
  await act(async () => asked[1]!.answer(page(22, '18', '19')));
  expect(list).toMatchObject({ hasMore: false, loading: false });
  expect(ids()).toEqual(twenty);
});
