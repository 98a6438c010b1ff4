// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest';
import {
  loadShortBooks,
  mergeShortBooks,
  parseShortMeta,
  recordFromShortMeta,
  removeShortBook,
  renameShortBook,
  SHORT_BOOKS_KEY,
  sanitizeShortBooks,
  saveShortBook,
  shortWasRemoved,
  subscribeShortBooks,
} from './short-books';
import { shortMetaText } from './story-profile';

const story = { workspaceId: 'a', title: '夜航', idea: '想法', targetWords: 6000, folder: '' };

beforeEach(() => {
  removeShortBook('a');
  removeShortBook('b');
});

test('the list keeps one sound entry for each story, the newest first', () => {
  const stored = [
    { workspaceId: 'a', title: ' ' },
    { workspaceId: 'a', title: '旧事', targetWords: 9000, updatedAt: 1 },
    { workspaceId: 'a', title: '又一次', updatedAt: 9 },
    { workspaceId: 'b', title: '新事', updatedAt: 2 },
  ];
  expect(sanitizeShortBooks(stored)).toMatchObject([
    { workspaceId: 'b' },
    { workspaceId: 'a', title: '旧事', targetWords: 8000, folder: '短篇/旧事' },
  ]);
});

test('a change is stored and announced; one that changes nothing is not', () => {
  saveShortBook({ ...story, tagNames: ['重生'] }, 1);
  saveShortBook({ ...story, title: ' ' }, 2);
  expect(loadShortBooks()).toMatchObject([{ title: '夜航', createdAt: 1, updatedAt: 2 }]);
  expect(loadShortBooks()[0]).not.toHaveProperty('tagNames');
  expect(loadShortBooks()).toBe(loadShortBooks());
  const listener = vi.fn();
  const stop = subscribeShortBooks(listener);
  renameShortBook('a', ' 夜航 ');
  renameShortBook('a', '');
  renameShortBook('none', '名');
  expect(listener).not.toHaveBeenCalled();
  renameShortBook('a', '夜航船', 3);
  expect(listener).toHaveBeenCalledOnce();
  expect(localStorage.getItem(SHORT_BOOKS_KEY)).toContain('夜航船');
  stop();
});

test.each([
  ['{}', {}, false],
  ['{"removed":true}', null, true],
  ['[]', null, false],
  ['{', null, false],
  [undefined, null, false],
  ['{"targetWords":9000,"titleInput":" ","knowledgeOff":1}', { titleInput: '' }, false],
])('the profile field %j says what it says', (text, meta, removed) => {
  expect(parseShortMeta(text)).toEqual(meta);
  expect(shortWasRemoved(text)).toBe(removed);
});

test('this computer knows a story better than its profile, which fills the gaps', () => {
  const remote = [
    recordFromShortMeta('a', '别名', { idea: '云上的想法', tagNames: ['系统'] }, 50),
    recordFromShortMeta('b', ' ', {}, 50),
  ];
  const local = saveShortBook({ ...story, idea: '' }, 10);
  expect(mergeShortBooks([local], remote)).toMatchObject([
    { workspaceId: 'b', title: '未命名短篇', targetWords: 8000, folder: '短篇/未命名短篇' },
    { workspaceId: 'a', title: '夜航', idea: '云上的想法', tagNames: ['系统'], updatedAt: 10 },
  ]);
});

test('an idea too long for a profile does not cost the story its settings', () => {
  const text = shortMetaText({ idea: '想\n'.repeat(4000), folder: '短篇/雨夜' });
  expect(text.length).toBeLessThanOrEqual(4000);
  expect(parseShortMeta(text)).toMatchObject({ folder: '短篇/雨夜', idea: expect.stringMatching(/^想\n想/) });
});
