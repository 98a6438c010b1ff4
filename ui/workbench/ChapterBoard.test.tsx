// @vitest-environment happy-dom
import { act, type ComponentProps } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ChapterBoard } from './ChapterBoard';

let root: Root;
let page: HTMLElement;
const onSelect = vi.fn();

const show = (board: Partial<ComponentProps<typeof ChapterBoard>>) =>
  act(async () =>
    root.render(
      <ChapterBoard
        {...{ chapters: [], selected: 0, next: 1, excerpt: '', onSelect, ...board }}
        stateOf={() => 'settled'}
        titleOf={() => ''}
        wordsOf={() => ''}
      />,
    ),
  );
const rows = () => [...page.querySelectorAll('li')].map((row) => row.textContent);

beforeEach(() => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  vi.clearAllMocks();
  page = document.createElement('div');
  document.body.append(page);
  root = createRoot(page);
});
afterEach(() => {
  act(() => root.unmount());
  page.remove();
  vi.unstubAllGlobals();
});

test('a long book shows its newest sixty chapters and the next one', async () => {
  const chapters = Array.from({ length: 75 }, (_, at) => at + 1);
  await show({ chapters, next: 76, selected: 75, excerpt: '雨停了。', pending: new Set([74]) });
  expect(rows()).toHaveLength(61);
  expect(rows().slice(0, 3)).toEqual(['第076章 下一章已结算', '第075章 雨停了。已结算', '第074章 未保存']);
  expect(rows().at(-1)).toContain('第016章');
  // An unsaved next chapter is a chapter like the others.
  await show({ chapters: [2, 1], next: 2 });
  expect(rows()).toEqual(['第002章 已结算', '第001章 已结算']);
});

test('two files with one number are both there', async () => {
  const onOpenFile = vi.fn();
  const second = { id: 'b', path: '卷二/第1章 入城.md', name: '第1章 入城.md', ch: 1, size: 9, dir: '卷二' };
  await show({ chapters: [1, 2], next: 3, seconds: [second], onOpenFile });
  expect(rows()).toEqual([
    '第003章 下一章已结算',
    '第002章 已结算',
    '第001章 已结算',
    '第001章 入城同号卷二',
  ]);
  await act(async () =>
    [...page.querySelectorAll('li button')].at(-1)!.dispatchEvent(new MouseEvent('click', { bubbles: true })),
  );
  expect([onOpenFile.mock.calls, onSelect.mock.calls]).toEqual([[[second]], []]);
});

test('any chapter is reached by its number', async () => {
  await show({});
  expect(page.textContent).toContain('还没有任何正文。从第 1 章开始写。');
  const field = page.querySelector('input')!;
  const type = (text: string) =>
    act(async () => {
      Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')!.set!.call(field, text);
      field.dispatchEvent(new Event('input', { bubbles: true }));
    });
  const enter = () =>
    act(async () => field.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true })));
  await enter();
  await type('第０12章');
  expect(field.value).toBe('０12');
  await enter();
  expect([onSelect.mock.calls, field.value]).toEqual([[[12]], '']);
});
