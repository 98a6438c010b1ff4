import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { DiskReader, sha256File } from './disk-reader';

let dir: string;
beforeEach(() => {
  dir = mkdtempSync(join(tmpdir(), 'disk-reader-'));
});
afterEach(() => rmSync(dir, { recursive: true, force: true }));

test('one thread answers question after question', async () => {
  const file = join(dir, '第1章.md');
  writeFileSync(file, '夜色很长。');
  const reader = new DiskReader();
  expect((await reader.ask('list', dir)).entries).toMatchObject([{ name: '第1章.md', isDir: false }]);
  expect(await reader.ask('hash', [file])).toEqual([await sha256File(file)]);
  await expect(reader.ask('list', join(dir, 'gone'))).rejects.toMatchObject({ code: 'ENOENT' });
  expect((await reader.ask('list', dir)).entries).toHaveLength(1);
  await reader.close();
});
