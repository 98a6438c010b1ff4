import { expect, test } from 'vitest';
import { fileKindOf, fmtMtime, isInCategory, siblingPath, syncStateOf } from './file-kinds';

test.each([
  [{ type: 'dir', ext: 'md' }, 'dir', []],
  [{ type: 'file', ext: 'MD' }, 'md', ['doc']],
  [{ type: 'file', ext: 'pdf' }, 'doc', ['doc']],
  [{ type: 'file', ext: 'html' }, 'other', ['code']],
  [{ type: 'file', ext: 'yaml' }, 'code', []],
  [{ type: 'file', ext: undefined }, 'other', []],
] as const)('%o is of the kind "%s" and in the categories %o', (entry, kind, categories) => {
  expect(fileKindOf(entry)).toBe(kind);
  if (entry.type === 'dir') return;
  const found = ['doc', 'image', 'sheet', 'code'].filter((category) => isInCategory(entry, category));
  expect(found).toEqual(categories);
});

test('what waits for the author is found whatever its extension', () => {
  const chapter = { openAnnotationCount: 2, reviewStatus: 'changes_requested' } as const;
  expect(isInCategory(chapter, 'annotated')).toBe(true);
  expect(isInCategory(chapter, 'review')).toBe(true);
  expect(isInCategory({ openAnnotationCount: 0, reviewStatus: 'draft' }, 'annotated')).toBe(false);
  expect(isInCategory({ openAnnotationCount: 0, reviewStatus: 'draft' }, 'review')).toBe(false);
});

test('a time that is missing or cannot be read is a dash', () => {
  expect(['', undefined, 'soon', new Date(0).toISOString()].map(fmtMtime)).toEqual(['—', '—', '—', '—']);
  expect(fmtMtime(new Date(2024, 2, 5, 9, 7).toISOString())).toBe('2024-03-05 09:07');
});

test('paths', () => {
  expect(siblingPath('a/b.md', 'c.md')).toBe('a/c.md');
  expect(siblingPath('b.md', 'c.md')).toBe('c.md');
});

test('an unknown sync state counts as the usual one', () => {
  expect([undefined, 'toString', 'pending'].map(syncStateOf)).toEqual(['synced', 'synced', 'pending']);
});
