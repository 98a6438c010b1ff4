/** How a finished study becomes an entry of one of the author's own reference bases. */

import type { KnowledgeBase, KnowledgeEntryDraft, KnowledgeEntryRow } from '../../common/records/knowledge';
import type { Invoke } from '../state/request';
import { hasProblem, type StyleOutputCheck } from './copy-check';

export type StudyEntry = Omit<KnowledgeEntryDraft, 'baseId'>;

type Base = Pick<KnowledgeBase, 'isOwn' | 'kind'>;

/** Studies are saved there and nowhere else, and writing looks for them there. */
export const isOwnReferenceBase = ({ isOwn, kind }: Base): boolean => isOwn && kind === 'reference';

/** The entries of a category that have all these words in their titles. */
export const entriesAbout = (
  entries: readonly Pick<KnowledgeEntryRow, 'category' | 'title'>[],
  category: string,
  ...words: readonly string[]
) =>
  entries.filter((entry) => entry.category === category && words.every((word) => entry.title.includes(word)));

/** A study never takes the place of an earlier one. */
export const versioned = (title: string, earlier: readonly unknown[]): string =>
  earlier.length === 0 ? title : `${title} v${earlier.length + 1}`;

export function verdictTag(check: StyleOutputCheck | null): string {
  if (!check) return '未校验';
  return hasProblem(check) ? '未通过校验' : '已通过校验';
}

/** Refuses a base that the phone must not write to. */
export async function requireOwnBase(invoke: Invoke, baseId: string, refusal: string): Promise<void> {
  const { items } = await invoke('knowledge:bases', {});
  if (!items.some((base) => base.id === baseId && isOwnReferenceBase(base))) throw new Error(refusal);
}
