import type { ChapterRow } from '../book/storyline';
import { useApp } from '../state/app-store';
import { openDocument } from './tab-context';

/** What can be done with a chapter from here. */
export const chapterActions = (workspaceId: string, row: ChapterRow) => {
  const { ch, path, pending, isSecond } = row;
  return {
    settle: () => useApp.getState().openSettleFor({ workspaceId, path, chapter: ch, readPending: pending }),
    // The writing page has one file for each number.
    write: () =>
      isSecond
        ? openDocument(workspaceId, row)
        : useApp.getState().openMode('chapter', `chapter:${ch}`, workspaceId),
  };
};
