/** Which chapter the workbench opens. */

const lastChapterKey = (workspaceId: string): string => `nimbra.cw.lastChapter.${workspaceId}`;

export function readLastChapter(storage: Pick<Storage, 'getItem'>, workspaceId: string): number | null {
  try {
    const stored = storage.getItem(lastChapterKey(workspaceId)) ?? '';
    return (/^\d+$/.test(stored) && Number(stored)) || null;
  } catch {
    return null;
  }
}

export function writeLastChapter(
  storage: Pick<Storage, 'setItem'>,
  workspaceId: string,
  chapter: number,
): void {
  try {
    storage.setItem(lastChapterKey(workspaceId), String(chapter));
  } catch {
    // The workbench then opens where it thinks best.
  }
}

interface Landing {
  readonly remembered: number | null;
  readonly chapters: readonly number[];
  /** Chapters with text that was typed and not saved. */
  readonly pending: readonly number[];
  readonly next: number;
  readonly fallback: number;
}

export const pickLandingChapter = ({ remembered, chapters, pending, next, fallback }: Landing): number =>
  remembered !== null && [...chapters, ...pending, next].includes(remembered) ? remembered : fallback;
