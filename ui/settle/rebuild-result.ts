/** Reads the settlements of a batch back. */

import { isRecord } from '../../common/values';
import { extractAgentJson } from '../book/agent-json';
import { normalizeSettle, type SettleResult } from '../book/settlement';

export interface RebuildResult {
  readonly byChapter: ReadonlyMap<number, SettleResult>;
  /** Chapters of the batch that the result leaves out. */
  readonly missing: readonly number[];
  /** Chapters in the result that were not asked for. */
  readonly extra: readonly number[];
}

/** The chapter objects in a result: listed, in a bare list, or a single one. */
export function chapterObjects(value: unknown): readonly unknown[] {
  if (Array.isArray(value)) return value;
  if (!isRecord(value)) return [];
  if (Array.isArray(value.chapters)) return value.chapters;
  return value.chapter === undefined ? [] : [value];
}

/** What a set of chapters lacks and has too much. */
export const compareChapters = (found: Iterable<number>, expected: readonly number[]) => {
  const all = [...found];
  return {
    missing: expected.filter((chapter) => !all.includes(chapter)),
    extra: all.filter((chapter) => !expected.includes(chapter)),
  };
};

/** Fails only when the text holds no JSON. */
export function parseRebuildResult(raw: string, expected: readonly number[]): RebuildResult {
  const byChapter = new Map<number, SettleResult>();
  for (const item of chapterObjects(extractAgentJson(raw))) {
    const result = normalizeSettle(item);
    if (result.chapter !== null && !byChapter.has(result.chapter)) byChapter.set(result.chapter, result);
  }
  return { byChapter, ...compareChapters(byChapter.keys(), expected) };
}
