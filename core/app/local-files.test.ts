import { randomUUID } from 'node:crypto';
import { mkdtempSync, rmSync, truncateSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { hasHiddenSegment } from '../../common/paths';
import type { NodeEntry, TreeNode } from '../../common/records/node';
import type { LocalIndexRow } from '../store/rows';
import { previewType, pruneHiddenTree, readForEditor, withLocalState } from './local-files';
import { joinMobileParts } from './mobile-book';

test('any segment that begins with a dot hides the path', () => {
  const hidden = ['.git/config', '正文/.草稿/一.md', '正文/ .一.md'];
  expect(hidden.filter(hasHiddenSegment)).toEqual(hidden);
  expect(['', '正文/第1.5章.md', 'a./b'].filter(hasHiddenSegment)).toEqual([]);
  const node = (name: string, children?: readonly TreeNode[]) => ({ name, children }) as TreeNode;
  const tree = [node('正文', [node('.隐'), node('一.md')]), node('.git', [node('config')])];
  expect(pruneHiddenTree(tree)).toEqual([node('正文', [node('一.md')])]);
});

test.each([
  ['封面.PNG', 'image/png'],
  ['a.b.jpeg', 'image/jpeg'],
  ['png', 'image/png'],
  ['README', 'application/octet-stream'],
])('the preview of %s is %s', (name, type) => expect(previewType(name)).toBe(type));

test('what was left out of the catalogue says so before anything else', () => {
  const entry = { path: '一.md', syncState: 'remote' } as NodeEntry;
  const row = (fields: Partial<LocalIndexRow>) => fields as LocalIndexRow;
  const states = [
    withLocalState(entry, 'case_conflict', row({ type: 'file', node_id: 'n' })),
    withLocalState(entry, undefined, row({ type: 'file', node_id: 'n' })),
    withLocalState(entry, undefined, row({ type: 'dir', node_id: null })),
    withLocalState(entry, undefined, row({ type: 'file', node_id: null })),
    withLocalState(entry, undefined, undefined),
  ];
  expect(states.map((state) => state.syncState)).toEqual([
    'skipped',
    'synced',
    'synced',
    'pending',
    'pending',
  ]);
  expect(states[0]).toMatchObject({ skipReason: 'case_conflict' });
});

test('an editor takes 8 MiB, a book from the phone 64', async () => {
  const dir = mkdtempSync(join(tmpdir(), 'sizes-'));
  const sized = (name: string, size: number) => {
    const file = join(dir, name);
    writeFileSync(file, 'a'.repeat(Math.min(size, 8 * 1024 * 1024)));
    truncateSync(file, size);
    return file;
  };
  try {
    expect((await readForEditor(sized('a.md', 8 * 1024 * 1024)))?.text).toHaveLength(8 * 1024 * 1024);
    await expect(readForEditor(sized('b.md', 8 * 1024 * 1024 + 1))).rejects.toMatchObject({
      code: 'FILE_TOO_LARGE_FOR_EDITOR',
    });
    expect(await readForEditor(join(dir, '没有.md'))).toBeNull();
    const parts = [sized('1.txt', 64 * 1024 * 1024), sized('2.txt', 1)];
    const book = { id: randomUUID(), title: '', count: 0 };
    const joined = (count: number) =>
      joinMobileParts({ ...book, count }, async (path) => parts[Number(path.slice(-5, -4)) - 1]!);
    expect(await joined(1)).toHaveLength(64 * 1024 * 1024);
    await expect(joined(2)).rejects.toMatchObject({ code: 'FILE_TOO_LARGE' });
  } finally {
    rmSync(dir, { recursive: true });
  }
});
