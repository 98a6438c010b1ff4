/** The planning documents of a book: as files in its folder and as texts in its planning record. */

import type { TreeNode } from '../../common/records/node';
import type { NovelPlan } from '../../common/records/plan';
import type { Read } from './book-files';
import type { Canon } from './canon';
import type { CanonEntry } from './characters';
import { parseOutline } from './outline';
import { type BookResources, PLANNING_STEPS, type PlanningDoc, type PlanningKey } from './resources';
import { withoutUpdates } from './world';

/** Where the text of a planning step was found, as it is shown. */
export const PLANNING_SOURCE = { file: '本书规划文件', record: '规划记录' } as const;

interface PlanningDocs {
  readonly docs: readonly PlanningDoc[];
  /** Titles of the files that are there and could not be read. */
  readonly unread: readonly string[];
}

export async function readPlanningDocs(
  files: ReadonlyMap<string, TreeNode>,
  plan: NovelPlan | null,
  read: Read | null,
): Promise<PlanningDocs> {
  const steps = await Promise.all(
    PLANNING_STEPS.map(async ({ key, title, path }) => {
      const file = files.get(path);
      const text = read && file ? await read(path) : null;
      const about = {
        key,
        title,
        canReview: Boolean(plan?.steps.find((step) => step.key === key)?.completed),
      };
      const record = plan?.products[key] ?? '';
      const docs: PlanningDoc[] = [];
      if (file && text?.trim()) docs.push({ ...about, path, text, source: 'file', nodeId: file.id });
      if (record.trim() && withoutUpdates(record) !== withoutUpdates(text ?? '')) {
        docs.push({ ...about, text: record, source: 'record' });
      }
      return { docs, unread: read && file && text === null ? [title] : [] };
    }),
  );
  return {
    docs: steps.flatMap(({ docs }) => docs),
    unread: steps.flatMap(({ unread }) => unread).sort(),
  };
}

const categoryOf = (key: PlanningKey) => (key === 'chapters' ? 'chapter' : key);

/** Marks the documents whose entry in the setting collection has another text. */
export const compareWithCanon = (
  docs: readonly PlanningDoc[],
  entries: readonly CanonEntry[],
): PlanningDoc[] =>
  docs.map((doc) => {
    const entry = entries.find(
      ({ category, title, sourceKind }) =>
        category === categoryOf(doc.key) && title === doc.title && sourceKind === 'wizard',
    );
    const isDifferent = entry && withoutUpdates(entry.content) !== withoutUpdates(doc.text, entry.content);
    return isDifferent ? { ...doc, canonDifferent: true } : doc;
  });

/** The canon, with the outlines of the planning documents where it has no outline of its own. */
export function withPlannedOutline(
  canon: Canon,
  docs: readonly PlanningDoc[],
): { readonly canon: Canon; readonly outlineSources: BookResources['outlineSources'] } {
  const planned = (key: 'outline' | 'chapters') => {
    const doc = docs.find((each) => each.key === key);
    const entry = doc && { id: '', title: doc.title, category: categoryOf(key), content: doc.text };
    return { ...parseOutline(entry ? [entry] : []), source: doc?.source };
  };
  const { acts, turns, source: outline } = planned('outline');
  const { volumes, chapterOutlines, source: chapters } = planned('chapters');
  const lacksActs = canon.acts.length + canon.turns.length === 0 && acts.length + turns.length > 0;
  const lacksChapters =
    canon.volumes.length + canon.chapterOutlines.length === 0 && volumes.length + chapterOutlines.length > 0;
  return {
    canon: {
      ...canon,
      ...(lacksActs ? { acts, turns } : {}),
      ...(lacksChapters ? { volumes, chapterOutlines } : {}),
    },
    outlineSources: { ...(lacksActs ? { outline } : {}), ...(lacksChapters ? { chapters } : {}) },
  };
}
