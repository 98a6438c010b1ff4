import { fieldsOf, textOf } from '../../common/values';
import { keepUnsaved, placeOf, readUnsaved, unsavedBooks, unsavedNames } from '../state/unsaved';
import { loadBookProfile } from './book-profile';

/** A book that no page can open any more, with what was typed into it and saved nowhere. */
export interface GoneBook {
  readonly id: string;
  readonly title: string;
  /** Each under the path of its file, where it has one. */
  readonly texts: readonly string[];
}

/** `listed` are the ids of all books that the account has. */
export function goneBooks(listed: readonly string[]): GoneBook[] {
  return unsavedBooks()
    .filter((id) => !listed.includes(id))
    .map((id) => ({ id, title: loadBookProfile(id).title?.trim() ?? '', texts: textsOf(id) }))
    .filter(({ texts }) => texts.length > 0);
}

const textsOf = (bookId: string): string[] =>
  unsavedNames(bookId, '').flatMap((name) => {
    const { path, text } = fieldsOf(readUnsaved(placeOf(bookId, name)));
    if (!textOf(text).trim()) return [];
    return [[textOf(path), textOf(text)].filter(Boolean).join('\n\n')];
  });

export function forgetGoneBook(bookId: string): void {
  for (const name of unsavedNames(bookId, '')) keepUnsaved(placeOf(bookId, name), undefined);
}
