// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { useApp } from './app-store';
import { readOwn, writeOwn } from './own-storage';

const signIn = (userId: string) => useApp.setState({ profile: { userId } as never });

test('each account finds its own, and the first one what was stored before there were accounts', () => {
  localStorage.setItem('drafts', '雨夜');
  signIn('a');
  expect(readOwn('drafts')).toBe('雨夜');
  signIn('b');
  expect(readOwn('drafts')).toBeNull();
  writeOwn('drafts', '渡口');
  signIn('a');
  expect(readOwn('drafts')).toBe('雨夜');
  writeOwn('drafts', null);
  expect(readOwn('drafts')).toBeNull();
});
