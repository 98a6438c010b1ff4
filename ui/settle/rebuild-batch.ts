/** Cuts the chapters that were never settled into batches that one prompt can carry. */

import type { ChapterCand } from '../../common/chapters';
import { head, tail, toLf } from '../../common/text';
import { grouped } from '../state/amounts';

/** Characters of chapter text in one batch. */
export const BATCH_BUDGETS = [12_000, 20_000, 32_000, 48_000] as const;
export type BatchBudget = (typeof BATCH_BUDGETS)[number];
export const DEFAULT_BATCH_BUDGET: BatchBudget = 20_000;
const MAX_BATCH_CHAPTERS = 10;
/** A longer chapter loses its middle in the prompt. */
const PER_CHAPTER_CAP = 16_000;
const UNKNOWN_SIZE = 4000;

const estimateChars = (bytes: number | null | undefined): number => Math.round((bytes ?? 0) / 3);

export type PendingChapter = Omit<ChapterCand, 'dir'>;

export interface RebuildBatchChapter {
  readonly ch: number;
  readonly path: string;
  readonly name: string;
  /** The whole chapter: what quotes are checked against. */
  readonly text: string;
  /** What the prompt carries of it. */
  readonly sent: string;
  readonly truncated: boolean;
}

/** How many batches the chapters will take, as their sizes tell. */
export function estimateBatches(pending: readonly Pick<PendingChapter, 'size'>[], budget: number): number {
  let batches = 0;
  let used = 0;
  let count = 0;
  for (const { size } of pending) {
    const weight = Math.min(estimateChars(size) || UNKNOWN_SIZE, PER_CHAPTER_CAP);
    if (count === 0 || used + weight > budget || count >= MAX_BATCH_CHAPTERS) {
      batches += 1;
      used = 0;
      count = 0;
    }
    used += weight;
    count += 1;
  }
  return batches;
}

export function clipChapter(
  text: string,
  cap = PER_CHAPTER_CAP,
): Pick<RebuildBatchChapter, 'sent' | 'truncated'> {
  if (text.length <= cap) return { sent: text, truncated: false };
  const start = Math.round(cap * 0.7);
  const end = tail(text, cap - start);
  const note = `（……本章过长，中间约 ${grouped(text.length - cap)} 字已省略……）`;
  return { sent: [head(text, start), note, end].join('\n\n'), truncated: true };
}

/** A chapter's text as a batch holds it. */
export const cleanChapter = (text: string): string => toLf(text.replace(/^\uFEFF/, '')).trim();

/** The next chapters that fit together; `empty` names those on the way that hold nothing. */
export async function takeNextBatch<Pending extends PendingChapter>(
  pending: readonly Pending[],
  read: (chapter: Pending) => Promise<string>,
  budget: number = DEFAULT_BATCH_BUDGET,
  maxChapters = MAX_BATCH_CHAPTERS,
): Promise<{ readonly batch: readonly RebuildBatchChapter[]; readonly empty: readonly number[] }> {
  const batch: RebuildBatchChapter[] = [];
  const empty: number[] = [];
  let used = 0;
  for (const chapter of pending) {
    if (batch.length >= maxChapters) break;
    const { ch, path, name } = chapter;
    const text = cleanChapter(await read(chapter));
    if (text === '') {
      empty.push(ch);
      continue;
    }
    const clipped = clipChapter(text);
    if (batch.length > 0 && used + clipped.sent.length > budget) break;
    batch.push({ ch, path, name, text, ...clipped });
    used += clipped.sent.length;
  }
  return { batch, empty };
}
