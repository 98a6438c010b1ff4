import { expect, test, vi } from 'vitest';
import type { KnowledgeImportItem } from '../../common/records/knowledge';
import type { OcrText } from '../../common/records/ocr';
import type { Invoke } from '../state/request';
import { batchesOf, importItems, MAX_ENTRY_BYTES, splitOcrText, writeTexts } from './ocr-intake';

const text = (id: string, textContent: string, sourceName = '扫描'): OcrText => ({
  id,
  sourceName,
  textContent,
  engine: '',
  category: '',
  charCount: 0,
  pageCount: 1,
  createdAt: '',
  usageCount: 0,
});
const bytes = (part: string) => new TextEncoder().encode(part).length;

test('a long text is cut between characters and nothing of it is lost', () => {
  const long = `\uFEFF${'夜雨🌧'.repeat(100_000)}`;
  const parts = splitOcrText(long);
  expect(parts.join('')).toBe(long);
  expect(parts.map((part) => bytes(part) <= MAX_ENTRY_BYTES && bytes(part) > 0)).toEqual([true, true, true]);
  expect(splitOcrText('a'.repeat(MAX_ENTRY_BYTES))).toHaveLength(1);
  expect(splitOcrText('')).toEqual([]);
});

test('parts are named and keyed so that the next import updates them', () => {
  const parts = importItems(text('t1', 'a'.repeat(MAX_ENTRY_BYTES + 1), '长'.repeat(300)), 'case');
  expect(parts.map(({ title, sourcePath }) => [title.length, title.slice(-5), sourcePath])).toEqual([
    [256, '（1/2）', 'ocr:t1'],
    [256, '（2/2）', 'ocr:t1:part-2'],
  ]);
  expect(importItems(text('0123456789', 'a', ''), 'case')).toMatchObject([{ title: 'OCR 文本 01234567' }]);
});

test('a request takes at most fifty entries and three megabytes', () => {
  const items = (count: number, size: number): KnowledgeImportItem[] =>
    Array.from({ length: count }, () => ({ title: '', category: '', content: 'a'.repeat(size) }));
  expect(batchesOf(items(120, 1)).map((batch) => batch.length)).toEqual([50, 50, 20]);
  expect(batchesOf(items(7, MAX_ENTRY_BYTES)).map((batch) => batch.length)).toEqual([6, 1]);
  expect(batchesOf([])).toEqual([]);
});

/** A service that holds recognised texts and the entries of one base. */
function service(texts: Record<string, string>, paths: string[]) {
  const changes: string[] = [];
  const invoke = vi.fn(async (channel: string, arg: { id: string; items: KnowledgeImportItem[] }) => {
    switch (channel) {
      case 'ocr:text-get':
        return { text: text(arg.id, texts[arg.id]!) };
      case 'knowledge:entries':
        return { items: paths.map((sourcePath) => ({ id: sourcePath, sourcePath })) };
      case 'knowledge:entries-import-items':
        changes.push(...arg.items.map(({ sourcePath }) => `+${sourcePath}`));
        return { created: arg.items.length, updated: 0, skipped: 0 };
      case 'knowledge:entry-delete':
        changes.push(`-${arg.id}`);
        return {};
      default:
        if (arg.id === 'b') throw new Error('offline');
        return { usageCount: 4 };
    }
  });
  const write = (...textIds: string[]) =>
    writeTexts(invoke as unknown as Invoke, {
      textIds,
      base: { id: 'k', name: '资料' },
      category: 'case',
      workspaceId: null,
    });
  return { changes, write };
}

test('writing texts again drops the parts that they lost, and those of no other text', async () => {
  const { changes, write } = service({ a: 'x', b: 'y' }, [
    'ocr:a',
    'ocr:a:part-2',
    'ocr:c:part-2',
    '笔记.md',
  ]);
  expect(await write('b', 'a')).toEqual({
    usage: new Map([['a', 4]]),
    message: '已按「拆书案例」写入「资料」：新增 2 条、更新 0 条；1 条未记入 OCR 使用历史',
    incomplete: true,
  });
  expect(changes).toEqual(['+ocr:b', '+ocr:a', '-ocr:a:part-2']);
});

test('texts without content write nothing and drop nothing', async () => {
  const { changes, write } = service({ a: '' }, ['ocr:a:part-2']);
  await expect(write('a')).rejects.toThrow('所选文本没有内容');
  expect(changes).toEqual([]);
});
