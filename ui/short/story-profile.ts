/** Keeps a story's settings in the profile of its workspace, from where they reach the author's other computers. */

import { loadBookProfile, saveBookProfile } from '../book/book-profile';
import { UNTITLED } from './folder';
import type { ShortRun } from './run-model';
import {
  type ShortBook,
  type ShortMeta,
  saveShortBook,
  storedShortMeta,
  taxonomyPickOf,
} from './short-books';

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

type NewStory = Omit<ShortBook, 'createdAt' | 'updatedAt'>;

/** What is known of a story whose profile says nothing yet. */
const metaOf = (story: NewStory | ShortRun): ShortMeta => ({
  idea: story.idea,
  targetWords: story.targetWords,
  folder: story.folder,
  titleInput: story.title,
  ...taxonomyPickOf(story),
});

type Settings = Pick<ShortMeta, 'auditModel' | 'writeModel' | 'cloudModel' | 'knowledgeOff'>;

/** Puts a new story into its profile and into the list of this computer; its title may still be empty. */
export function rememberStory(story: NewStory, settings: Settings): void {
  const { workspaceId } = story;
  const title = story.title || UNTITLED;
  const short = shortMetaText({ ...metaOf(story), ...settings });
  saveBookProfile(workspaceId, { title, isBook: false, short });
  saveShortBook({ ...story, title });
}

/** Changes some settings; the others stay as they are stored. A setting given as undefined is removed. */
export function saveShortMeta(
  workspaceId: string,
  story: ShortBook | ShortRun,
  patch: { readonly [Name in keyof ShortMeta]?: ShortMeta[Name] | undefined },
): void {
  const stored = storedShortMeta(loadBookProfile(workspaceId).short) ?? metaOf(story);
  saveBookProfile(workspaceId, { short: shortMetaText({ ...stored, ...patch }) });
}
