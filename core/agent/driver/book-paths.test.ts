import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { changedInBook } from '../turn/turn-record';
import { toolTarget, toRel } from './book-paths';

it('names what tools work on as the book does', () => {
  const root = process.platform === 'win32' ? 'C:\\book' : '/book';
  const paths = ['a/../正文/第1章.md', `${root}/a.md`, '..md', '.', root, '../b.md', `${root}2/b.md`];
  expect(paths.map((path) => toRel(root, path))).toEqual([
    '正文/第1章.md',
    'a.md',
    '..md',
    null,
    null,
    null,
    null,
  ]);

  expect(changedInBook(root, { changedFiles: ['a.md', `${root}/a.md`, '../b.md'] })).toEqual(['a.md']);

  const inputs = [
    { file_path: `${root}/a.md`, command: 'ls' },
    { path: '/elsewhere/b.md' },
    { file_path: 7, command: 'x'.repeat(130) },
    { command: 5, pattern: '*.md' },
    { old_path: `${root}/旧.md`, new_path: `${root}/新.md` },
    { patch: '*** Begin Patch\n*** Update File: 正文/第1章.md\n' },
    {},
  ];
  expect(inputs.map((input) => toolTarget(input, root))).toEqual([
    'a.md',
    '/elsewhere/b.md',
    'x'.repeat(120),
    '*.md',
    '新.md',
    '正文/第1章.md',
    '',
  ]);
});

it('knows the files of a book that is bound through a link by both of their paths', () => {
  const area = realpathSync(mkdtempSync(join(tmpdir(), 'book-paths-')));
  const [disk, root] = [join(area, 'disk'), join(area, 'book')];
  mkdirSync(disk);
  symlinkSync(disk, root, 'junction');
  const changedFiles = [join(disk, 'a.md'), join(root, 'b.md'), join(area, 'c.md')];
  expect(changedInBook(root, { changedFiles })).toEqual(['a.md', 'b.md']);
  rmSync(area, { recursive: true });
});
