/** Where a chapter's settlement is kept until it is applied. */

import type { ChapterPlace } from '../book/scene-plan';
import { type Place, placeOf } from '../state/unsaved';

/** The pasted result. */
export const pastedAt = (workspaceId: string, chapter: ChapterPlace): Place =>
  placeOf(workspaceId, `settle-result/${chapter}`);

/** Which text of the chapter its page asked the result for. */
export const settledAt = (workspaceId: string, chapter: ChapterPlace): Place =>
  placeOf(workspaceId, `settle-about/${chapter}`);

/** The wait for the assistant's result. */
export const settleWaitId = (chapter: ChapterPlace): string => `settle-${chapter}`;
