/** The reference books of this computer, as the phone studies them. Every step reads the book anew. */

import type { ShelfEntry } from '../../common/records/shelf';
import type { ShelfSection } from '../knowledge/book-sections';
import { openShelfBook, type ShelfBook } from '../knowledge/shelf-book';
import { isOnShelfOf } from '../knowledge/workspace-books';
import type { Invoke } from '../state/request';
import { isOverBudget, MOST_SOURCE_CHARS, MOST_SOURCES } from '../studies/structure-prompt';

interface StudyBook {
  readonly entry: ShelfEntry;
  readonly book: ShelfBook;
}

export async function phoneStudyBook(
  invoke: Invoke,
  workspaceId: string,
  bookId: string,
): Promise<StudyBook> {
  const { items } = await invoke('shelf:list', undefined);
  const entry = items.find((one) => one.id === bookId && isOnShelfOf(one, workspaceId));
  if (!entry) throw new Error('参考书不在这台电脑的书架中，请重新选择');
  return { entry, book: await openShelfBook(entry) };
}

/** The sections of a range, both ends included; there must be no gap. */
export function selectedSources({ sections }: ShelfBook, from: number, to: number): readonly ShelfSection[] {
  const sources = sections.filter(({ idx }) => idx >= from && idx <= to);
  if (sources[0]?.idx !== from || sources.at(-1)?.idx !== to) {
    throw new Error('所选段落不存在，请重新读取参考书');
  }
  return sources;
}

export interface StudyBookSelection {
  readonly id: string;
  readonly title: string;
  readonly sections: readonly { readonly idx: number; readonly title: string; readonly chars: number }[];
  /** The chosen range with its whole text. */
  readonly preview?: readonly ShelfSection[];
}

export async function inspectPhoneStudyBook(
  invoke: Invoke,
  workspaceId: string,
  bookId: string,
  from?: number,
  to?: number,
): Promise<StudyBookSelection> {
  const { entry, book } = await phoneStudyBook(invoke, workspaceId, bookId);
  const chosen = from === undefined || to === undefined ? [] : selectedSources(book, from, to);
  if (isOverBudget(chosen)) {
    throw new Error(`所选材料超过 ${MOST_SOURCES} 段或 ${MOST_SOURCE_CHARS} 字符，请缩小范围`);
  }
  return {
    id: entry.id,
    title: entry.title,
    sections: book.sections.map(({ idx, title, text }) => ({ idx, title, chars: text.length })),
    ...(chosen.length > 0 ? { preview: chosen.map(({ idx, title, text }) => ({ idx, title, text })) } : {}),
  };
}
