import { expect, test } from 'vitest';
import { useApp } from '../state/app-store';
import { keepUnsaved, placeOf } from '../state/unsaved';
import { forgetGoneBook, goneBooks } from './gone-books';

test('what was typed into a book that is gone can still be had, by its author', () => {
  useApp.setState({ profile: { userId: 'a' } });
  keepUnsaved(placeOf('gone', 'chapter/3'), { path: '正文/第003章.md', base: null, text: '雨停了。' });
  keepUnsaved(placeOf('gone', 'synopsis'), { text: '一个摆渡人。' });
  keepUnsaved(placeOf('listed', 'synopsis'), { text: '还在的书。' });
  keepUnsaved(placeOf(null, 'chat/main'), { text: '一句话' });
  const found = () => goneBooks(['listed']).map(({ id, texts }) => [id, ...texts]);
  expect(found()).toEqual([['gone', '正文/第003章.md\n\n雨停了。', '一个摆渡人。']]);

  useApp.setState({ profile: { userId: 'b' } });
  expect(found()).toEqual([]);
  useApp.setState({ profile: { userId: 'a' } });
  forgetGoneBook('gone');
  expect(found()).toEqual([]);
  expect(goneBooks([]).map(({ id }) => id)).toEqual(['listed']);
});
