/** What was typed into a chapter and not saved. It outlives its editor, its window and a restart. */

import { chapterOfPath } from '../../common/chapters';
import { fieldsOf } from '../../common/values';
import { unsavedFiles } from '../documents/drafts';
import { isDiskWilling, keepUnsaved, type Place, placeOf, readUnsaved, unsavedNames } from '../state/unsaved';

export interface DraftBuffer {
  /** The chapter's file. */
  readonly path: string;
  /** The file's text when it was loaded or last saved; null: there was no file. */
  readonly base: string | null;
  /** The whole text, with its heading. */
  readonly text: string;
}

const PREFIX = 'chapter/';

export const placeOfChapter = (workspaceId: string, chapter: number): Place =>
  placeOf(workspaceId, `${PREFIX}${chapter}`);

export const isDirty = ({ base, text }: DraftBuffer): boolean => text !== (base ?? '');

/** What an open editor holds unsaved. */
type Unsaved = () => DraftBuffer | null;

const editors = new Map<Place, Set<Unsaved>>();

/** The open editors of a chapter: two tabs can show the same one, and only one text is kept for it. */
export function editorsOf(place: Place): Set<Unsaved> {
  const known = editors.get(place) ?? new Set();
  editors.set(place, known);
  return known;
}

export function loadBuffer(place: Place): DraftBuffer | null {
  const { path, base, text } = fieldsOf(readUnsaved(place));
  if (typeof path !== 'string' || typeof text !== 'string') return null;
  return base === null || typeof base === 'string' ? { path, base, text } : null;
}

/** Keeps a buffer or lets it go; answers whether the disk takes what is typed. */
export function storeBuffer(place: Place, buffer: DraftBuffer | null): boolean {
  keepUnsaved(place, buffer ?? undefined);
  return isDiskWilling();
}

/** The chapters of a book with text that was not saved. */
export function pendingDraftChapters(workspaceId: string): number[] {
  const typedHere = unsavedNames(workspaceId, PREFIX).map((name) => Number(name.slice(PREFIX.length)));
  const inWindows = unsavedFiles(workspaceId).map(({ path }) => chapterOfPath(path) ?? 0);
  return [...new Set([...typedHere, ...inWindows])].filter(
    (chapter) => Number.isInteger(chapter) && chapter > 0,
  );
}
