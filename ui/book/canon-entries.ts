/** The entries of a book's setting collection, each fetched once for every version of it. */

import { CodedError } from '../../common/errors';
import { mapPool } from '../../common/map-pool';
import type { KnowledgeBase, KnowledgeEntry, KnowledgeEntryRow } from '../../common/records/knowledge';
import { isRecord } from '../../common/values';
import { BACKGROUND, type Invoke } from '../state/request';
import { canonBaseOf } from './book-records';

const MAX_ENTRIES = 80;
const ENTRY_CATEGORIES: readonly string[] = [
  'character',
  'world',
  'faction',
  'glossary',
  'outline',
  'chapter',
];

const isText = (value: unknown): value is string => typeof value === 'string';
const isTextList = (value: unknown) => Array.isArray(value) && value.every(isText);

/** A canon base that does not say its book could be any book's. */
const isBase = (value: unknown): value is KnowledgeBase => {
  if (!isRecord(value) || !isText(value.id) || !isText(value.kind)) return false;
  const { kind, workspaceId } = value;
  return kind === 'canon' ? isText(workspaceId) && workspaceId !== '' : isText(workspaceId ?? '');
};

const isSummary = (value: unknown): value is KnowledgeEntryRow =>
  isRecord(value) &&
  isText(value.id) &&
  isText(value.category) &&
  isText(value.updatedAt) &&
  value.updatedAt !== '';

const isFullEntry = (value: unknown, row: KnowledgeEntryRow): value is KnowledgeEntry =>
  isRecord(value) &&
  value.id === row.id &&
  value.category === row.category &&
  isText(value.title) &&
  isText(value.content) &&
  isTextList(value.tags) &&
  isTextList(value.aliases);

function asItems(answer: unknown): readonly unknown[] {
  const items = isRecord(answer) ? answer.items : answer;
  if (!Array.isArray(items)) throw new CodedError('BAD_ANSWER', '作品设定列表数据格式错误');
  return items;
}

/** By id, as long as the listing names the same version. */
const entryCache = new Map<string, KnowledgeEntry>();

interface CanonEntries {
  readonly entries: readonly KnowledgeEntry[];
  /** Something is missing, malformed or older than its listing says. */
  readonly readFailed: boolean;
  /** Present when there are more entries than are read. */
  readonly limited?: {
    readonly limit: number;
    readonly omitted: number;
    readonly categories: readonly string[];
  };
}

/** By workspace, as last read: it stays in sight while the service is away. */
const lastRead = new Map<string, CanonEntries>();

/** `bases`: the service's answer; null when the request failed. */
export async function readCanonEntries(
  workspaceId: string,
  bases: unknown,
  invoke: Invoke,
): Promise<CanonEntries> {
  let readFailed = false;
  const sound = <Item>(items: readonly unknown[], isSound: (item: unknown) => item is Item): Item[] => {
    const kept = items.filter(isSound);
    if (kept.length < items.length) readFailed = true;
    return kept;
  };

  async function readEntry(row: KnowledgeEntryRow): Promise<KnowledgeEntry[]> {
    const cached = entryCache.get(row.id);
    if (cached?.updatedAt === row.updatedAt) return [cached];
    const get = async (fresh?: true) => {
      const arg = { id: row.id, ...(fresh && { fresh }) };
      const answer = await invoke('knowledge:entry-get', arg, BACKGROUND).catch(() => null);
      if (isFullEntry(answer, row)) return answer;
      readFailed = true;
      return null;
    };
    const first = await get();
    if (!first) return cached ? [cached] : [];
    const latest = first.updatedAt === row.updatedAt ? first : ((await get(true)) ?? first);
    const entry = { ...row, ...latest };
    if (entry.updatedAt === row.updatedAt) entryCache.set(row.id, entry);
    else readFailed = true;
    return [entry];
  }

  try {
    const base = canonBaseOf(sound(asItems(bases), isBase), workspaceId);
    if (!base) {
      lastRead.delete(workspaceId);
      return { entries: [], readFailed };
    }
    const listing = await invoke('knowledge:entries', { baseId: base.id }, BACKGROUND);
    const eligible = sound(asItems(listing), isSummary)
      .filter(({ enabled, category }) => enabled !== false && ENTRY_CATEGORIES.includes(category))
      .sort((a, b) => Number(isCharacter(b)) - Number(isCharacter(a)) || byPlace(a, b));
    const entries = await mapPool(eligible.slice(0, MAX_ENTRIES), readEntry);
    const omitted = eligible.slice(MAX_ENTRIES);
    const categories = [...new Set(omitted.map(({ category }) => category))].sort();
    const read = {
      entries: entries.flat(),
      readFailed,
      ...(omitted.length > 0 ? { limited: { limit: MAX_ENTRIES, omitted: omitted.length, categories } } : {}),
    };
    lastRead.set(workspaceId, read);
    return read;
  } catch {
    return { entries: [], ...lastRead.get(workspaceId), readFailed: true };
  }
}

/** Read first: a name can only be added where all others are known. */
const isCharacter = ({ category }: KnowledgeEntryRow) => category === 'character';

/** As the author arranged them, else as they were made. */
const byPlace = (a: KnowledgeEntryRow, b: KnowledgeEntryRow) =>
  (a.sortOrder ?? 0) - (b.sortOrder ?? 0) || (a.createdAt ?? '').localeCompare(b.createdAt ?? '');
