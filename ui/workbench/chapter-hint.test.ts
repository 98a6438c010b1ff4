import { expect, test } from 'vitest';
import { hintedChapter } from './chapter-hint';

test.each([
  [{ route: 'chapter', mode: 'chapter:12' }, undefined, 12],
  [{ route: 'chapter', mode: 'chapter:12', bookId: 'b' }, 'b', 12],
  [{ route: 'chapter', mode: 'chapter:12', bookId: 'b' }, undefined, null],
  [{ route: 'chapter', mode: 'chapter:12' }, 'b', null],
  [{ route: 'chapter', mode: 'chapter:x' }, undefined, null],
  [{ route: 'settle', mode: 'chapter:12' }, undefined, null],
  [null, undefined, null],
])('%j for the tab of %s: %s', (hint, bookId, chapter) => expect(hintedChapter(hint, bookId)).toBe(chapter));
