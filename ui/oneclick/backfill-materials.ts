/** What a book that is already being written says of itself. */

import { chapterSummaryPath } from '../../common/chapter-review';
import { head } from '../../common/text';
import { deriveManuscript, settledFiles } from '../book/manuscript';
import { readTree } from '../book/tree';
import { partitionKnowledge } from '../chapter/digests';
import type { RunContext } from './run-context';
import type { BackfillTarget, OneClickRun } from './run-model';

const SUMMARIES = 10;
const TAIL = 2;
const CANON_CHARS = 6000;
const CANON_UNREAD = '设定集读取失败，已省略设定集摘要';

interface BackfillMaterials {
  /** Of the setting collection. */
  readonly canonText: string;
  readonly canonNote?: string;
  /** Of the latest settled chapters. */
  readonly summaryPaths: readonly string[];
  readonly tailPaths: readonly string[];
  readonly latestChapter: number;
  /** The run's targets that are still there and settled as they stand. */
  readonly targets: readonly BackfillTarget[];
}

/** The facts of the setting collection; how the author likes to write is no fact. */
async function canonOf({ deps }: RunContext, { workspaceId, bookTitle }: OneClickRun): Promise<string> {
  const { invoke } = deps;
  const { items: bases } = await invoke('knowledge:bases', { workspaceId });
  const references = bases.filter(({ kind }) => kind === 'reference');
  const entries = await Promise.all(
    references.map(({ id }) =>
      invoke('knowledge:entries', { baseId: id }).then(
        ({ items }) => items,
        () => [],
      ),
    ),
  );
  const isManner = ({ category }: { category?: string }) => category === 'style' || category === 'persona';
  const injection = await invoke('knowledge:inject-preview', {
    workspaceId,
    query: `${bookTitle} 世界观 力量 资源 势力 人物`,
    stage: 'plan',
    excludeEntryIds: entries
      .flat()
      .filter(isManner)
      .map(({ id }) => id),
  });
  return head(partitionKnowledge(injection).canonText, CANON_CHARS);
}

export async function backfillMaterials(
  context: RunContext,
  workspaceId: string,
  run: OneClickRun,
  withCanon = true,
): Promise<BackfillMaterials> {
  const { invoke, loadProfile } = context.deps;
  const tree = await readTree(invoke, workspaceId);
  const { chapters, currentChapter } = deriveManuscript(tree, loadProfile(workspaceId).manuscriptDir);
  const settledNumbers = settledFiles(tree);
  const written = [...new Set(chapters.map(({ ch }) => ch))];
  const settled = new Set(written.filter((ch) => settledNumbers.has(ch)));
  const materials = {
    summaryPaths: [...settled]
      .sort((a, b) => a - b)
      .slice(-SUMMARIES)
      .map(chapterSummaryPath),
    tailPaths: chapters.slice(-TAIL).map(({ path }) => path),
    latestChapter: currentChapter,
    targets: run.backfill?.targets.filter(({ ch }) => settled.has(ch)) ?? [],
  };
  if (!withCanon) return { ...materials, canonText: '' };
  try {
    return { ...materials, canonText: await canonOf(context, run) };
  } catch {
    return { ...materials, canonText: '', canonNote: CANON_UNREAD };
  }
}
