/** Saves a chapter's text, and marks the audit and settlement that no longer describe it. */

import { isSameBody } from '../../common/chapter-heading';
import {
  type ChapterReviewChange,
  chapterReviewChanges,
  isOutdatedSummary,
} from '../../common/chapter-review';
import { codeOf, messageOf } from '../../common/errors';
import { toLf } from '../../common/text';
import { madeTo, WHATEVER_IS_THERE } from '../../common/write-base';
import {
  auditReviewPath,
  chapterAuditPath,
  chapterSummaryPath,
  settlementReviewPath,
  settlePendingPath,
} from '../book/layout';
import { isSameFile, readChapterFile, readStoredText } from '../book/writing-file';
import type { Invoke } from '../state/request';
import type { DraftBuffer } from './draft-buffer';

export type DraftSave =
  | {
      readonly kind: 'saved';
      readonly auditNeedsReview: boolean;
      readonly summaryNeedsReview: boolean;
      /** The file is new, or marks were written: others have to read the book anew. */
      readonly structural: boolean;
      readonly marked: boolean;
      /** A settlement waited for the author; it has to be made again. */
      readonly hadPending: boolean;
    }
  /** `clean`, here and below: no mark of this save was left behind. */
  | { readonly kind: 'conflict'; readonly latest: string | null; readonly clean: boolean }
  | { readonly kind: 'unreadable'; readonly clean: boolean }
  | { readonly kind: 'failed'; readonly message: string; readonly clean: boolean };

const CONFLICTS = new Set<string | null>(['REVISION_CONFLICT', 'VERSION_CONFLICT', 'FILE_EXISTS']);

async function reviewFiles(invoke: Invoke, workspaceId: string, chapter: number) {
  const paths = [
    chapterAuditPath(chapter),
    auditReviewPath(chapter),
    chapterSummaryPath(chapter),
    settlePendingPath(chapter),
    settlementReviewPath(chapter),
  ];
  const texts = await Promise.all(paths.map((path) => readChapterFile(invoke, workspaceId, path)));
  const [audit = null, auditReview = null, summary = null, pending = null, settlementReview = null] = texts;
  return { audit, auditReview, summary, pending, settlementReview };
}

/** Takes back the marks of a save that failed, as far as nobody has changed them since. */
async function unmark(
  invoke: Invoke,
  workspaceId: string,
  written: readonly ChapterReviewChange[],
): Promise<boolean> {
  let isClean = true;
  for (const { path, previous, marked } of written.toReversed()) {
    try {
      if (!isSameFile(await readChapterFile(invoke, workspaceId, path), marked)) continue;
      if (previous === null) await invoke('node:delete', { workspaceId, path });
      else await invoke('file:write', { workspaceId, path, text: previous, ...WHATEVER_IS_THERE });
    } catch {
      isClean = false;
    }
  }
  return isClean;
}

export async function saveDraft(
  invoke: Invoke,
  workspaceId: string,
  chapter: number,
  { path, base, text }: DraftBuffer,
): Promise<DraftSave> {
  const written: ChapterReviewChange[] = [];
  try {
    const stored = await readStoredText(invoke, workspaceId, path);
    const latest = stored && toLf(stored.text);
    const isSaved = isSameFile(latest, text);
    if (!isSaved && !isSameFile(latest, base)) return { kind: 'conflict', latest, clean: true };
    const files = await reviewFiles(invoke, workspaceId, chapter);
    // A new title says nothing against the audit and the settlement of the text.
    const isNewText = latest === null || !isSameBody(latest, text);
    for (const change of isNewText ? chapterReviewChanges(chapter, files) : []) {
      await invoke('file:write', {
        workspaceId,
        path: change.path,
        text: change.marked,
        ...WHATEVER_IS_THERE,
      });
      written.push(change);
    }
    if (!isSaved) {
      await invoke('file:write', { workspaceId, path, text, ...madeTo(stored?.sha256 ?? null) });
    }
    const marked = written.length > 0;
    return {
      kind: 'saved',
      auditNeedsReview: (isNewText && files.audit !== null) || files.auditReview !== null,
      summaryNeedsReview: isNewText ? Boolean(files.summary?.trim()) : isOutdatedSummary(files.summary),
      structural: base === null || marked,
      marked,
      hadPending: isNewText && files.pending !== null,
    };
  } catch (error) {
    const clean = await unmark(invoke, workspaceId, written);
    if (!CONFLICTS.has(codeOf(error))) return { kind: 'failed', message: messageOf(error), clean };
    try {
      return { kind: 'conflict', latest: await readChapterFile(invoke, workspaceId, path), clean };
    } catch {
      return { kind: 'unreadable', clean };
    }
  }
}
