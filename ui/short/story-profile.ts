/** Keeps a story's settings in the profile of its workspace, from where they reach the author's other computers. */

import { loadBookProfile, saveBookProfile } from '../book/book-profile';
import type { ShortRun } from './run-model';
import { type ShortBook, type ShortMeta, storedShortMeta, taxonomyPickOf } from './short-books';

/** A profile does not keep a longer text. */
const MOST = 4000;

/** The settings as text; of an idea that is too long its beginning, for the run has the whole. */
export function shortMetaText(meta: Readonly<Record<string, unknown>> | ShortMeta): string {
  let { idea } = meta as ShortMeta;
  let text = JSON.stringify(meta);
  while (idea && text.length > MOST) {
    idea = idea.slice(0, Math.max(0, idea.length - Math.max(1, Math.ceil((text.length - MOST) / 2))));
    text = JSON.stringify({ ...meta, idea });
  }
  return text;
}

/** What is known of a story whose profile says nothing yet. */
export const metaOf = (story: ShortBook | ShortRun): ShortMeta => ({
  idea: story.idea,
  targetWords: story.targetWords,
  folder: story.folder,
  titleInput: story.title,
  ...taxonomyPickOf(story),
});

/** Changes some settings; the others stay as they are stored. A setting given as undefined is removed. */
export function saveShortMeta(
  workspaceId: string,
  story: ShortBook | ShortRun,
  patch: { readonly [Name in keyof ShortMeta]?: ShortMeta[Name] | undefined },
): void {
  const stored = storedShortMeta(loadBookProfile(workspaceId).short) ?? metaOf(story);
  saveBookProfile(workspaceId, { short: shortMetaText({ ...stored, ...patch }) });
}
