import { useEffect, useState } from 'react';
import { messageOf } from '../../common/errors';
import type { ShelfEntry } from '../../common/records/shelf';
import { openShelfBook, type ShelfBook } from '../knowledge/shelf-book';
import { onShelfRename } from '../knowledge/shelf-renames';
import { isWhole } from './checks';
import { pickSections, type Selection } from './reference';

const FIRST_CHAPTERS = 10;

/** A chapter number as typed. */
const numberOf = (typed: string) => (typed.trim() ? Number(typed) : Number.NaN);

/** The reference that the author chose, and the chapters of it that are studied. */
export function useReferenceBook(onError: (message: string) => void) {
  const [entry, setEntry] = useState<ShelfEntry | null>(null);
  const [book, setBook] = useState<ShelfBook | null>(null);
  const [progress, setProgress] = useState('');
  const [from, setFrom] = useState('1');
  const [to, setTo] = useState('1');

  useEffect(
    () => onShelfRename((renamed) => setEntry((chosen) => (chosen?.id === renamed.id ? renamed : chosen))),
    [],
  );

  async function choose(next: ShelfEntry): Promise<void> {
    const name = `《${next.title}》`;
    setEntry(next);
    setBook(null);
    onError('');
    setProgress(`正在读${name}…`);
    try {
      const loaded = await openShelfBook(next, (done, total) =>
        setProgress(`正在读${name}… ${done}/${total}`),
      );
      setBook(loaded);
      setFrom('1');
      setTo(String(Math.min(FIRST_CHAPTERS, loaded.sections.length)));
    } catch (error) {
      onError(`没能读出${name}：${messageOf(error)}`);
      setEntry(null);
    } finally {
      setProgress('');
    }
  }

  const [first, last] = [numberOf(from), numberOf(to)];
  const count = book?.sections.length ?? 0;
  const isRange = isWhole(first, 1, count) && isWhole(last, first, count);
  const selection: Selection | null = book && isRange ? pickSections(book.sections, first, last) : null;
  return {
    entry,
    book,
    progress,
    from,
    to,
    setFrom,
    setTo,
    selection,
    choose,
    range: `第 ${first}–${last} 章`,
    forget() {
      setEntry(null);
      setBook(null);
    },
  };
}

export type ReferenceBook = ReturnType<typeof useReferenceBook>;
