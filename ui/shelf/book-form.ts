import type { BookProfile } from '../book/book-profile';

/** The fields of the form that edits a book, as typed. */
export interface BookForm {
  readonly title: string;
  readonly genre: string;
  readonly chapters: string;
  /** Undefined, here and below: as by default. */
  readonly prose: 'off' | undefined;
  readonly deslop: 'on' | undefined;
}

export const formOf = ({ title, genre, targetChapters, proseSkill, deslop }: BookProfile): BookForm => ({
  title: title ?? '',
  genre: genre ?? '',
  chapters: targetChapters ? String(targetChapters) : '',
  prose: proseSkill === 'off' ? 'off' : undefined,
  deslop,
});

/** What saving changes: a field without a value is removed from the profile. */
export function patchOf({ title, genre, chapters, prose, deslop }: BookForm): Partial<BookProfile> {
  const target = Math.round(Number(chapters));
  return {
    title: title.trim() || undefined,
    genre: genre || undefined,
    targetChapters: target > 0 ? target : undefined,
    proseSkill: prose,
    deslop,
  };
}
