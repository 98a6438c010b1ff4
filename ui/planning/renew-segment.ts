/** Has the assistant plan a stretch of chapters anew, whose plan follows an older anchor card. */

import { parseAnchorCard } from '../book/anchor-card';
import { loadBookProfile } from '../book/book-profile';
import { keepCopy, previousPath } from '../book/keep-copy';
import { ANCHOR_PATH } from '../book/layout';
import { deriveManuscript, settledAmong } from '../book/manuscript';
import { listSegments, previousSegment } from '../book/segment-plans';
import { buildSegmentPlanPrompt, latestSummaryPaths } from '../book/segment-prompt';
import { parseSummaryFacts } from '../book/summary';
import { readTree } from '../book/tree';
import { readWritingFile } from '../book/writing-file';
import type { Invoke } from '../state/request';
import { localDay } from '../state/time';

interface RenewDeps {
  readonly invoke: Invoke;
  readonly hand: (prompt: string, to: { readonly workspaceId: string; readonly stage: 'plan' }) => void;
  readonly now: () => Date;
}

/** `name`: of the plan's file. Answers where the old plan is kept. */
export async function renewSegment(
  { invoke, hand, now }: RenewDeps,
  workspaceId: string,
  title: string,
  name: string,
): Promise<string> {
  const read = (path: string) => readWritingFile(invoke, workspaceId, path);
  const tree = await readTree(invoke, workspaceId);
  const segments = listSegments(tree);
  const segment = segments.find(({ path }) => path.endsWith(`/${name}`));
  if (!segment) throw new Error(`找不到「${name}」，请刷新后重试`);
  const card = parseAnchorCard((await read(ANCHOR_PATH)) ?? '');
  if (!card) throw new Error('请先生成有效的锚点卡');
  const { path, from, to } = segment;
  const { chapters } = deriveManuscript(tree, loadBookProfile(workspaceId).manuscriptDir);
  const recent = latestSummaryPaths(settledAmong(chapters, tree));
  const latest = recent[0] ? await read(recent[0]) : null;
  const { items: hooks = [] } = await invoke('hooks:list', { workspaceId, status: 'planted' });
  const prompt = buildSegmentPlanPrompt({
    title,
    from,
    to,
    card,
    hooks,
    openLoops: latest ? parseSummaryFacts(latest).openLoops : [],
    prevSegmentPath: previousSegment(segments, from),
    recentSummaryPaths: recent,
    today: localDay(now()),
  });
  const copy = previousPath(path);
  await keepCopy(invoke, workspaceId, copy, (await read(path)) ?? '', now());
  hand(prompt, { workspaceId, stage: 'plan' });
  return copy;
}
