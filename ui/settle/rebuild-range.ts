/** Which chapters of a book are still to be rebuilt. */

import type { ChapterCand } from '../../common/chapters';
import type { BookModel } from '../book/book-model';
import { estimateBatches } from './rebuild-batch';

interface RangeChoice {
  readonly from: number;
  readonly to: number;
  readonly budget: number;
  readonly localSettled: ReadonlySet<number>;
  readonly ignored: ReadonlySet<number>;
}

export interface RebuildRange {
  readonly total: number;
  readonly done: number;
  readonly pending: readonly ChapterCand[];
  /** How many batches the pending chapters will take. */
  readonly batches: number;
}

export function rangeOf(
  { chapters, settled }: Pick<BookModel, 'chapters' | 'settled'>,
  { from, to, budget, localSettled, ignored }: RangeChoice,
): RebuildRange {
  const inRange = chapters.filter(
    ({ ch }, at) =>
      // Of two files with one number the first is the chapter: it has one summary.
      ch !== chapters[at - 1]?.ch && ch >= from && ch <= to && !ignored.has(ch),
  );
  const pending = inRange.filter(({ ch }) => !settled.has(ch) && !localSettled.has(ch));
  return {
    total: inRange.length,
    done: inRange.length - pending.length,
    pending,
    batches: estimateBatches(pending, budget),
  };
}
