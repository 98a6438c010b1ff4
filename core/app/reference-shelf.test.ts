import {
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import iconv from 'iconv-lite';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { ReferenceShelf, SHELF_MAX_BYTES } from './reference-shelf';

let dir: string;
let file: string;
let shelf: ReferenceShelf;
beforeEach(() => {
  dir = mkdtempSync(join(tmpdir(), 'shelf-'));
  file = join(dir, 'user-data', 'reference-shelf.json');
  shelf = new ReferenceShelf(file);
});
afterEach(() => rmSync(dir, { recursive: true, force: true }));

function put(name: string, content: string | Buffer = '正文'): string {
  const path = join(dir, name);
  mkdirSync(join(path, '..'), { recursive: true });
  writeFileSync(path, content);
  return path;
}

test('local books keep their place to the core, are read in their own encoding and survive a restart', async () => {
  const big5 = put('紅樓夢.TXT', iconv.encode('滿紙荒唐言，一把辛酸淚。'.repeat(20), 'big5'));
  const large = put('大书.txt');
  truncateSync(large, SHELF_MAX_BYTES);
  const larger = put('更大的书.txt');
  truncateSync(larger, SHELF_MAX_BYTES + 1);
  const picked = [big5, large, larger, put('封面.png'), join(dir, '没有.md')];
  const { added, skipped } = await shelf.addLocalFiles(picked);
  expect(added.map(({ title }) => title)).toEqual(['紅樓夢', '大书']);
  expect(skipped).toEqual([
    { name: '更大的书.txt', reason: '超过 64MB' },
    { name: '封面.png', reason: '只支持 .txt / .md 文本' },
    { name: '没有.md', reason: '读不到这个文件' },
  ]);
  expect(JSON.stringify(added)).not.toContain(dir);

  const { id } = added[0]!;
  expect((await shelf.addLocalFiles([big5])).added.map((entry) => entry.id)).toEqual([id]);
  shelf.rename(id, '  ');
  shelf.rename(id, ` 石頭記${'。'.repeat(100)}`);
  const again = new ReferenceShelf(file);
  expect(again.list()).toHaveLength(2);
  const text = await again.readLocal(id);
  expect(text).toMatchObject({ encoding: 'big5', title: `石頭記${'。'.repeat(77)}` });
  expect(text.text).toMatch(/^滿紙荒唐言/);
  rmSync(big5);
  await expect(again.readLocal(id)).rejects.toMatchObject({ code: 'FILE_MISSING' });
  expect([again.remove(id), again.remove(id)]).toEqual([true, false]);
  await expect(again.readLocal(id)).rejects.toMatchObject({ code: 'NOT_FOUND' });
});

test('a book of a workspace stands on the shelf once', () => {
  const book = { kind: 'workspace-dir', workspaceId: 'w1', path: '参考/第1卷.旧稿' } as const;
  const first = shelf.addWorkspace(book);
  expect(first.title).toBe('第1卷');
  expect(shelf.addWorkspace(book)).toEqual(first);
  expect(shelf.addWorkspace({ ...book, kind: 'workspace-file', title: '旧稿' }).id).not.toBe(first.id);
  expect(() => shelf.addWorkspace({ ...book, path: '' })).toThrow('缺少空间或路径');
});

test('what could not be read of a stored list is kept when the next one is saved', () => {
  const kept = { id: 'a', kind: 'workspace-file', title: '甲', addedAt: 1, workspaceId: 'w', path: '甲.md' };
  put('user-data/reference-shelf.json', JSON.stringify([{ id: 7 }, null, kept]));
  expect(new ReferenceShelf(file).list()).toEqual([kept]);

  put('user-data/reference-shelf.json', '[{"id": "a", ');
  const broken = new ReferenceShelf(file);
  expect(broken.list()).toEqual([]);
  broken.addWorkspace({ kind: 'workspace-file', workspaceId: 'w', path: '乙.md' });
  expect(readFileSync(`${file}.bak`, 'utf8')).toBe('[{"id": "a", ');
  expect(new ReferenceShelf(file).list().map(({ title }) => title)).toEqual(['乙']);
});

test('a folder open for browsing shows its books and nothing outside it', async () => {
  const outside = put('私人/日记.txt');
  for (const name of ['b.txt', '阿.md', '中.txt', '.隐.txt', '图.png', '卷一/一.txt']) put(`书/${name}`);
  symlinkSync(outside, join(dir, '书', '链接.txt'));
  symlinkSync(join(dir, '私人'), join(dir, '书', '外面'));
  const grant = await shelf.allowLocalDirectory(join(dir, '书'));
  const browse = (path: string, query = '') => shelf.browseLocalDirectory(grant.id, path, query);

  const top = await browse('');
  expect(top).toMatchObject({ id: grant.id, name: '书', path: '', truncated: false });
  expect(top.items.map(({ name }) => name)).toEqual(['卷一', '阿.md', '中.txt', 'b.txt']);
  expect((await browse('卷一')).items).toEqual([{ name: '一.txt', path: '卷一/一.txt', isDir: false }]);
  expect((await browse('', ' B. ')).items.map(({ name }) => name)).toEqual(['b.txt']);

  const add = (path: string) => shelf.addFromLocalDirectory(grant.id, path);
  expect(await add('卷一/一.txt')).toMatchObject({ localName: '一.txt' });
  for (const path of ['../私人/日记.txt', '../私人/没有.txt', outside, '链接.txt', '外面/日记.txt']) {
    await expect(add(path), path).rejects.toThrow('只能选择授权文件夹内的内容');
  }
  await expect(add('没有.txt')).rejects.toMatchObject({
    code: 'ENOENT',
    message: expect.not.stringContaining(dir),
  });
  await expect(add('卷一')).rejects.toThrow('请选择文本文件');
  shelf.closeLocalDirectory(grant.id);
  await expect(browse('')).rejects.toThrow('电脑端的文件夹授权已结束，请重新选择');

  for (let at = 0; at < 501; at++) put(`多/${at}.txt`);
  const many = await shelf.allowLocalDirectory(join(dir, '多'));
  const listing = await shelf.browseLocalDirectory(many.id, '', '');
  expect([listing.items.length, listing.truncated]).toEqual([500, true]);
});
