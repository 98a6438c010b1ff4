import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { DiskReader, readEntry, sha256File } from './disk-reader';

let dir: string;
beforeEach(() => {
  dir = mkdtempSync(join(tmpdir(), 'disk-reader-'));
});
afterEach(() => rmSync(dir, { recursive: true, force: true }));

test('one thread answers question after question', async () => {
  const file = join(dir, '第1章.md');
  writeFileSync(file, '夜色很长。');
  const reader = new DiskReader();
  const gone = join(dir, 'gone');
  const [found, missing] = await reader.ask('list', [dir, gone]);
  expect(found).toMatchObject({ entries: [{ name: '第1章.md', isDir: false }], unreadable: [] });
  expect(missing).toMatchObject({ code: 'ENOENT' });
  expect(await reader.ask('hash', [file, gone])).toEqual([await sha256File(file), null]);
  const wanted = [15, 14].map((bytesUpTo) => ({ file, bytesUpTo }));
  const alone = await Promise.all(wanted.map(readEntry));
  expect(alone).toMatchObject([
    { size: 15, bytes: expect.any(Uint8Array) },
    { size: 15, bytes: null },
  ]);
  // Structured like an answer that has come out of the thread.
  expect(await reader.ask('read', wanted)).toEqual(structuredClone(alone));
  await reader.close();
});

test('whoever asks a thread that has ended is told so', async () => {
  const reader = new DiskReader();
  const asked = [reader.ask('list', [dir]), reader.ask('hash', [])];
  const ended = Promise.allSettled([...asked, reader.close()]);
  expect(await ended).toMatchObject([
    { status: 'rejected' },
    { status: 'rejected' },
    { status: 'fulfilled' },
  ]);
  await expect(reader.ask('list', [dir])).rejects.toThrow('读取文件夹的线程已结束');
});
