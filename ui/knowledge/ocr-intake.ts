import type { KnowledgeBase, KnowledgeEntryRow, KnowledgeImportItem } from '../../common/records/knowledge';
import type { OcrText } from '../../common/records/ocr';
import { head } from '../../common/text';
import { BACKGROUND, type Invoke } from '../state/request';
import { catLabel } from './categories';

export const MAX_ENTRY_BYTES = 480 * 1024;
const MAX_BATCH_BYTES = 3 * 1024 * 1024;
const MAX_BATCH_ITEMS = 50;

const MAX_TITLE = 256;
/** Where a text went, in its history of uses. */
export const STORED_IN_BASE = '（存入知识库）';

const encoder = new TextEncoder();
const sizeOf = (text: string) => encoder.encode(text).length;

/** Cuts a text into parts that one entry can hold, never through a character. */
export function splitOcrText(text: string): string[] {
  const bytes = encoder.encode(text);
  const decoder = new TextDecoder('utf-8', { ignoreBOM: true });
  const parts: string[] = [];
  for (let start = 0; start < bytes.length; ) {
    let end = Math.min(start + MAX_ENTRY_BYTES, bytes.length);
    while (end < bytes.length && (bytes[end]! & 0b1100_0000) === 0b1000_0000) end -= 1;
    parts.push(decoder.decode(bytes.subarray(start, end)));
    start = end;
  }
  return parts;
}

/** The entries that a recognised text becomes; their source paths let the next import update them. */
export function importItems(text: OcrText, category: string): KnowledgeImportItem[] {
  const name = text.sourceName || `OCR 文本 ${text.id.slice(0, 8)}`;
  const parts = splitOcrText(text.textContent);
  return parts.map((content, index) => {
    const suffix = parts.length > 1 ? `（${index + 1}/${parts.length}）` : '';
    return {
      title: head(name, MAX_TITLE - suffix.length) + suffix,
      category,
      content,
      sourcePath: `ocr:${text.id}${index > 0 ? `:part-${index + 1}` : ''}`,
      tags: ['ocr'],
    };
  });
}

/** The entries of parts that the texts do not have any more. */
function staleEntries(
  entries: readonly KnowledgeEntryRow[],
  textIds: readonly string[],
  items: readonly KnowledgeImportItem[],
): KnowledgeEntryRow[] {
  const written = new Set(items.map(({ sourcePath }) => sourcePath));
  return entries.filter(({ sourcePath }) => {
    const id = /^ocr:(.+):part-\d+$/.exec(sourcePath ?? '')?.[1];
    return id !== undefined && textIds.includes(id) && !written.has(sourcePath!);
  });
}

/** The items in their order, as many to a request as the service takes. */
export function batchesOf(items: readonly KnowledgeImportItem[]): KnowledgeImportItem[][] {
  const batches: KnowledgeImportItem[][] = [];
  let room = 0;
  for (const item of items) {
    const size = sizeOf(item.content);
    const last = batches.at(-1);
    if (last && last.length < MAX_BATCH_ITEMS && size <= room) {
      last.push(item);
      room -= size;
    } else {
      batches.push([item]);
      room = MAX_BATCH_BYTES - size;
    }
  }
  return batches;
}

interface Intake {
  readonly textIds: readonly string[];
  readonly base: Pick<KnowledgeBase, 'id' | 'name'>;
  readonly category: string;
  /** The working book, for the history of uses. */
  readonly workspaceId: string | null;
}

interface IntakeResult {
  /** How often each text was used by now, where the service said it. */
  readonly usage: ReadonlyMap<string, number>;
  readonly message: string;
  /** Some uses are missing in the history. */
  readonly incomplete: boolean;
}

/** Writes recognised texts into a base. What was written before a failure stays, and the next run completes it. */
export async function writeTexts(invoke: Invoke, intake: Intake): Promise<IntakeResult> {
  const { textIds, base, category, workspaceId } = intake;
  const texts = await Promise.all(textIds.map((id) => invoke('ocr:text-get', { id }, BACKGROUND)));
  const items = texts.flatMap(({ text }) => importItems(text, category));
  if (items.length === 0) throw new Error('所选文本没有内容');
  const entries = await invoke('knowledge:entries', { baseId: base.id, includeDisabled: true });
  const stale = staleEntries(entries.items, textIds, items);

  let created = 0;
  let updated = 0;
  let skipped = 0;
  for (const batch of batchesOf(items)) {
    const answer = await invoke('knowledge:entries-import-items', { baseId: base.id, items: batch });
    created += answer.created;
    updated += answer.updated;
    skipped += answer.skipped;
  }
  for (const { id } of stale) await invoke('knowledge:entry-delete', { id });

  const use = (id: string) => invoke('ocr:text-use', { id, workspaceId, path: STORED_IN_BASE }, BACKGROUND);
  const uses = await Promise.allSettled(textIds.map(use));
  const usage = new Map(
    uses.flatMap((one, index) =>
      one.status === 'fulfilled' ? [[textIds[index]!, one.value.usageCount] as const] : [],
    ),
  );
  const unrecorded = textIds.length - usage.size;
  const split = items.length > textIds.length ? `；共写入 ${items.length} 个条目（包含超长文本分段）` : '';
  const missing = unrecorded > 0 ? `；${unrecorded} 条未记入 OCR 使用历史` : '';
  const leftAlone = skipped > 0 ? `、跳过 ${skipped} 条（条目里有你改过的内容）` : '';
  const counts = `新增 ${created} 条、更新 ${updated} 条${leftAlone}`;
  return {
    usage,
    message: `已按「${catLabel(category)}」写入「${base.name}」：${counts}${split}${missing}`,
    incomplete: unrecorded > 0,
  };
}

/** The earlier texts keep their places and take the newer records; the others follow. */
export function mergeTexts(earlier: readonly OcrText[], page: readonly OcrText[]): OcrText[] {
  const byId = new Map(earlier.map((text) => [text.id, text]));
  for (const text of page) byId.set(text.id, text);
  return [...byId.values()];
}
