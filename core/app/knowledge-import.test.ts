import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import iconv from 'iconv-lite';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { KnowledgeImportItem } from '../../common/records/knowledge';
import {
  cleanKnowledgeTitle,
  ENTRY_MAX_BYTES,
  guessKnowledgeCategory,
  importMarkdown,
  scanKnowledgeFolder,
  scanMarkdown,
  titleOf,
} from './knowledge-import';

let dir: string;
beforeEach(() => {
  dir = mkdtempSync(join(tmpdir(), 'notes-'));
});
afterEach(() => rmSync(dir, { recursive: true }));

function put(path: string, content: string | Buffer): void {
  mkdirSync(join(dir, path, '..'), { recursive: true });
  writeFileSync(join(dir, path), content);
}

test.each([
  ['第3章：开篇钩子', '开篇钩子'],
  ['(12) 人物小传', '人物小传'],
  ['【干货】世界观', '世界观'],
  ['01-大纲', '大纲'],
  ['第1章A', '第1章A'],
  ['栏目2-3：节奏', '节奏'],
  ['栏目2　第 4 讲、【精】07. 打脸三步', '打脸三步'],
  ['【一】【二】【三】【四】五步', '【四】五步'],
  ['2024 年度复盘', '2024 年度复盘'],
  [' 雨 ', '雨'],
])('the title "%s" becomes "%s"', (raw, title) => {
  expect(cleanKnowledgeTitle(raw)).toBe(title);
});

test.each([
  ['人物塑造', 'character'],
  ['世界观设定', 'world'],
  ['AIGC润色', 'prose'],
  ['前3章写法', 'hook'],
  // The earlier row wins.
  ['拆书大纲', 'case'],
  ['杂项', 'method'],
])('the folder %s is proposed as %s', (folder, category) => {
  expect(guessKnowledgeCategory(folder)).toBe(category);
});

test('a scan leaves out what is hidden or no Markdown, and lists the largest folder first', async () => {
  put('总纲.MD', 'a');
  put('人物/主角.md', 'abc');
  put('人物/配角/老张.md', 'abc');
  put('世界观/地图.md', 'ab');
  for (const path of ['.草稿/旧.md', '_模板/空.md', '人物/_表.md', '封面.png']) put(path, 'x'.repeat(99));
  const { folders, samples, ...sums } = await scanKnowledgeFolder(dir);
  expect(sums).toEqual({ dir, scanned: 4, skipped: 0, totalBytes: 9 });
  expect(folders).toEqual([
    { name: '人物', count: 2, bytes: 6, suggestedCategory: 'character' },
    { name: '世界观', count: 1, bytes: 2, suggestedCategory: 'world' },
    { name: '', count: 1, bytes: 1, suggestedCategory: 'method' },
  ]);
  expect([...samples].sort()).toEqual(['主角.md', '地图.md', '总纲.MD', '老张.md'].sort());
  await expect(scanMarkdown(join(dir, '拔掉的盘'))).rejects.toMatchObject({ code: 'NOT_FOUND' });
});

test('notes go out in batches that fit; what is blank, too large or no text is counted, not sent', async () => {
  const large = 'x'.repeat(500 * 1024);
  for (let at = 1; at <= 7; at++) put(`${at}.md`, large);
  put('刚好.md', `\ufeff${'行\r\n'.repeat(ENTRY_MAX_BYTES / 4)}`);
  put('超出.md', `${'行\r\n'.repeat(ENTRY_MAX_BYTES / 4)}x`);
  put('空白.md', ' \r\n　');
  put('图片.md', Buffer.from([0x89, 0x50, 0, 0xff]));
  put('旧笔记.md', iconv.encode('人物出场要带着欲望，读者才记得住。', 'gb18030'));
  const batches: (readonly KnowledgeImportItem[])[] = [];
  const counts = await importMarkdown(
    await scanMarkdown(dir),
    (file, content) => ({ title: titleOf(file), category: 'method', content }),
    async (items) => {
      batches.push(items);
      return { created: items.length - 1, updated: 1 };
    },
  );
  const sent = new Map(batches.flat().map(({ title, content }) => [title, content]));
  expect(counts).toEqual({ created: 9 - batches.length, updated: batches.length, skipped: 3 });
  expect(sent.get('旧笔记')).toBe('人物出场要带着欲望，读者才记得住。');
  expect(sent.get('刚好')).toBe('行\n'.repeat(ENTRY_MAX_BYTES / 4));
  for (const batch of batches) {
    const bytes = batch.reduce((sum, { content }) => sum + Buffer.byteLength(content), 0);
    expect(bytes).toBeLessThanOrEqual(3 * 1024 * 1024);
  }
  expect(batches).toHaveLength(2);
});
