import { isOutdatedSummary, SIDE_FILES } from '../../common/chapter-review';
import type { TreeNode } from '../../common/records/node';
import { head } from '../../common/text';
import { loadBookProfile } from '../book/book-profile';
import { sideFilesIn, writtenChapters } from '../book/manuscript';
import type { Recap } from '../book/summary';
import { readTree } from '../book/tree';
import type { Invoke } from '../state/request';

const RECAP_TAKE = 3;
export const RECAP_COLOR = '#7C3AED';

export interface RecapFile extends Recap {
  readonly path: string;
}

export interface Recaps {
  /** The latest chapter first. */
  readonly recaps: readonly RecapFile[];
  /** Chapters whose text has changed since. */
  readonly outdated: readonly number[];
}

/** The newest summary files of chapters that are still there, the latest chapter first. */
const latestSummaries = (tree: readonly TreeNode[], written: ReadonlySet<number>) =>
  sideFilesIn(tree, SIDE_FILES.summary)
    .filter(({ chapter }) => written.has(chapter))
    .sort((a, b) => b.chapter - a.chapter)
    .slice(0, RECAP_TAKE);

/** What happened last; null when that could not be read. */
export async function loadRecaps(invoke: Invoke, workspaceId: string): Promise<Recaps | null> {
  const tree = await readTree(invoke, workspaceId).catch(() => null);
  if (!Array.isArray(tree)) return null;
  const recaps: RecapFile[] = [];
  const outdated: number[] = [];
  let unread = 0;
  const written = writtenChapters(tree, loadBookProfile(workspaceId).manuscriptDir);
  for (const { chapter, file } of latestSummaries(tree, written)) {
    const { id: nodeId, path } = file;
    const text = await invoke('file:read', { workspaceId, path, nodeId }).then(
      (file) => file.text,
      () => null,
    );
    if (text === null) unread += 1;
    else if (isOutdatedSummary(text)) outdated.push(chapter);
    else if (text) recaps.push({ chapter, path, text });
  }
  const isLost = unread > 0 && recaps.length + outdated.length === 0;
  return isLost ? null : { recaps, outdated };
}

/** What a summary tells, without its heading and the lines on its file. */
const tale = (text: string): string =>
  text
    .replace(/^#\s*第\s*\d+\s*章结算\s*/m, '')
    .replace(/^- (?:文件|结算时间)：.*$/gm, '')
    .trim();

/** The recaps as they stand before the injected knowledge: in the order of the story. */
function recapBlock(recaps: readonly RecapFile[]): string {
  if (recaps.length === 0) return '';
  const parts = recaps
    .toSorted((a, b) => a.chapter - b.chapter)
    .map(({ chapter, text }) => `【第 ${chapter} 章】\n${tale(text)}`);
  const title = `## 前情提要（最近 ${recaps.length} 章的结算摘要——写作时以此为已发生的事实，不要与之矛盾）`;
  return [title, ...parts].join('\n\n');
}

export const fullText = (recaps: readonly RecapFile[], injected: string): string =>
  recaps.length === 0 ? injected : `${recapBlock(recaps)}\n\n${injected}`;

/** The first words of a summary, without its marks. */
export const recapPreview = (text: string): string =>
  `${head(
    tale(text)
      .replace(/[#*\r\n-]+/g, ' ')
      .trim(),
    72,
  )}…`;
