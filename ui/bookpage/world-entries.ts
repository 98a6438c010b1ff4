import type { Canon } from '../book/canon';
import type { ChapterUpdate, WorldSection } from '../book/world';

export interface WorldEntry extends Pick<WorldSection, 'entryId' | 'entryTitle' | 'category'> {
  readonly sections: readonly WorldSection[];
  /** What settled chapters added, the latest first. */
  readonly updates: readonly ChapterUpdate[];
}

/** The entries behind the sections, in the order in which these come. */
export function worldEntries({ world, updates }: Pick<Canon, 'world' | 'updates'>): WorldEntry[] {
  const firsts = world.filter(
    ({ entryId }, index) => world.findIndex((each) => each.entryId === entryId) === index,
  );
  return firsts.map(({ entryId, entryTitle, category }) => ({
    entryId,
    entryTitle,
    category,
    sections: world.filter((section) => section.entryId === entryId),
    updates: updates.filter((update) => update.entryId === entryId).toSorted((a, b) => b.chapter - a.chapter),
  }));
}
