// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { closingItems, tabTitle } from './TabBar';

test.each([
  ['settings', undefined, '设置'],
  ['chapter', '一二三四五六七八九十', '逐章写作 · 《一二三四五六七八九十》'],
  ['chapter', '𠮷二三四五六七八九十终', '逐章写作 · 《𠮷二三四五六七八九十…》'],
])('the title of %s for %s', (route, book, title) => expect(tabTitle(route, book)).toBe(title));

const tabs = ['dashboard', 'write', 'book', 'agent'].map((route) => ({
  key: route,
  route,
  closable: route !== 'dashboard',
}));

test.each([
  ['write', [['write'], ['book', 'agent'], ['book', 'agent'], [], ['write', 'book', 'agent']]],
  ['dashboard', [[], ['write', 'book', 'agent'], ['write', 'book', 'agent'], [], ['write', 'book', 'agent']]],
])('the menu of %s closes what it says, and nothing where there is nothing', (key, closes) => {
  expect(closingItems(tabs, key).map(({ keys }) => keys)).toEqual(closes);
});
