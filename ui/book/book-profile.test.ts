// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest';
import {
  isOnShelf,
  loadBookProfile,
  sanitizeBookProfile,
  saveBookProfile,
  subscribeLocalProfileChange,
} from './book-profile';

beforeEach(() => localStorage.clear());

test('what is unsound is left out, what is too long is cut', () => {
  expect(
    sanitizeBookProfile({
      title: `  ${'书'.repeat(61)}`,
      targetChapters: 12_000,
      targetWords: -1,
      styleIds: ['a', '', 'b', 'c', 'd', 'e', 'f', 'g'],
      skillIds: [],
      promptVariants: { 'step:idea': 'x'.repeat(41) },
      deslop: 'off',
      foo: 1,
    }),
  ).toEqual({
    title: '书'.repeat(60),
    targetChapters: 9999,
    styleIds: ['a', 'b', 'c', 'd', 'e', 'f'],
    skillIds: [],
  });
  expect(sanitizeBookProfile('x')).toEqual({});
});

test('only fields that travel make a profile newer and wake the sync', () => {
  const woken = vi.fn();
  const stop = subscribeLocalProfileChange(woken);
  saveBookProfile('w', { modelRoutes: { write: { providerId: 'p', modelId: 'm' } } });
  expect(loadBookProfile('w').updatedAt).toBeUndefined();
  expect(woken).not.toHaveBeenCalled();

  saveBookProfile('w', { isBook: true }, { stamp: false });
  expect(loadBookProfile('w').updatedAt).toBeUndefined();
  expect(localStorage.getItem('nimbra.bookProfileSync.dirty')).toBe('["w"]');

  saveBookProfile('w', { isBook: undefined });
  expect(loadBookProfile('w')).toMatchObject({ updatedAt: expect.any(Number) });
  expect(loadBookProfile('w').isBook).toBeUndefined();
  expect(woken).toHaveBeenCalledTimes(2);
  stop();
});

test.each([
  [{}, false, false],
  [{}, true, true],
  [{ updatedAt: 5 }, false, false],
  [{ genre: '玄幻' }, false, true],
  [{ isBook: false, genre: '玄幻' }, true, false],
])('a profile %j, chosen %s: on the shelf %s', (profile, chosen, onShelf) => {
  expect(isOnShelf(profile, chosen)).toBe(onShelf);
});
