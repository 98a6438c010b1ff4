import { readChapterField, writeChapterField } from '../chapter/stage-inputs';

/** The knowledge entries that the phone has struck out for a chapter. */
export function readPhoneChapterExclusions(workspaceId: string, chapter: number): string[] {
  try {
    const ids: unknown = JSON.parse(readChapterField(workspaceId, chapter, 'phoneExcluded') || '[]');
    return Array.isArray(ids) ? ids.filter((id): id is string => typeof id === 'string') : [];
  } catch {
    return [];
  }
}

export const writePhoneChapterExclusions = (
  workspaceId: string,
  chapter: number,
  ids: readonly string[],
): void => writeChapterField(workspaceId, chapter, 'phoneExcluded', JSON.stringify(ids));
