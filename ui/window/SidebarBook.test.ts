// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { bookStatus } from './SidebarBook';

const stats = (unsettled: number[], due: number) => ({
  chapters: 12,
  unsettled,
  hooks: { attention: new Array(due).fill({}) },
});

test.each([
  [false, stats([1], 1), '还没加入书架', true],
  [true, null, '长夜', false],
  [true, stats([], 0), '已写 12 章', false],
  [true, stats([3, 4], 0), '已写 12 章 · 2 章未结算', true],
  [true, stats([3], 5), '已写 12 章 · 1 章未结算 · 5 条伏笔该收', true],
])('on the shelf %s: %#', (onShelf, known, text, warn) => {
  expect(bookStatus(onShelf, known, '长夜')).toEqual({ text, warn });
});
