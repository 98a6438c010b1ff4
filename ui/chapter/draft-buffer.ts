/** What was typed into a chapter and not saved. It outlives its editor, its window and a restart. */

import { fieldsOf } from '../../common/values';
import { readStored, storedKeys, writeStored } from '../state/storage';

export interface DraftBuffer {
  /** The chapter's file. */
  readonly path: string;
  /** The file's text when it was loaded or last saved; null: there was no file. */
  readonly base: string | null;
  /** The whole text, with its heading. */
  readonly text: string;
}

const PREFIX = 'nimbra.cw.manualDraft.';

export const draftBufferKey = (workspaceId: string, chapter: number): string =>
  `${PREFIX}${workspaceId}.${chapter}`;

export const isDirty = ({ base, text }: DraftBuffer): boolean => text !== (base ?? '');

/** The window's own copies: they also hold what the storage refuses. */
const held = new Map<string, DraftBuffer>();

/** What an open editor holds unsaved. */
type Unsaved = () => DraftBuffer | null;

const editors = new Map<string, Set<Unsaved>>();

/** The open editors of a chapter: two tabs can show the same one, and only one text is kept for it. */
export function editorsOf(key: string): Set<Unsaved> {
  const known = editors.get(key) ?? new Set();
  editors.set(key, known);
  return known;
}

export function loadBuffer(key: string): DraftBuffer | null {
  const known = held.get(key);
  if (known) return known;
  try {
    const { path, base, text } = fieldsOf(JSON.parse(readStored(key) ?? 'null'));
    if (typeof path !== 'string' || typeof text !== 'string') return null;
    if (base !== null && typeof base !== 'string') return null;
    const buffer = { path, base, text };
    held.set(key, buffer);
    return buffer;
  } catch {
    return null;
  }
}

/** Keeps a buffer or lets it go; answers whether the storage took it. */
export function storeBuffer(key: string, buffer: DraftBuffer | null): boolean {
  if (buffer) held.set(key, buffer);
  else held.delete(key);
  const json = buffer && JSON.stringify(buffer);
  writeStored(key, json);
  return readStored(key) === json;
}

/** The chapters of a book with text that was not saved. */
export function pendingDraftChapters(workspaceId: string): number[] {
  const start = `${PREFIX}${workspaceId}.`;
  const keys = [...held.keys(), ...storedKeys(start)].filter((key) => key.startsWith(start));
  const chapters = keys.map((key) => Number(key.slice(start.length)));
  return [...new Set(chapters)].filter((chapter) => Number.isInteger(chapter) && chapter > 0);
}
