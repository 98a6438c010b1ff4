import type { ChapterRow } from '../book/storyline';
import { useApp } from '../state/app-store';

/** What can be done with a chapter from here. */
export const chapterActions = (workspaceId: string, { ch, path, pending }: ChapterRow) => ({
  settle: () => useApp.getState().openSettleFor({ workspaceId, path, chapter: ch, readPending: pending }),
  write: () => useApp.getState().openMode('chapter', `chapter:${ch}`, workspaceId),
});
