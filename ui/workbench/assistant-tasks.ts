/** What only this page asks of the assistant: the next stretch of the plan, and what the author's edits teach. */

import { parseAnchorCard } from '../book/anchor-card';
import type { BookModel } from '../book/book-model';
import { ANCHOR_PATH, assistantDraftPath } from '../book/layout';
import { type Horizon, previousSegment, type SegmentRef } from '../book/segment-plans';
import { buildSegmentPlanPrompt, latestSummaryPaths, type SegmentPlanTask } from '../book/segment-prompt';
import { probeFile } from '../book/writing-file';
import { buildPreferencePrompt, PREFERENCE_MIN_RECORDS } from '../chapter/edit-log';
import { useApp } from '../state/app-store';
import { localDay } from '../state/time';

interface Replan extends Pick<SegmentPlanTask, 'title' | 'hooks' | 'openLoops'> {
  readonly workspaceId: string;
  readonly horizon: Horizon;
  readonly segments: readonly SegmentRef[];
  readonly settled: ReadonlySet<number>;
}

export async function replan(task: Replan): Promise<void> {
  const { workspaceId, horizon, segments, settled, ...story } = task;
  const { showToast, handToAgentWindow } = useApp.getState();
  const card = parseAnchorCard((await probeFile(workspaceId, ANCHOR_PATH, true)) ?? '');
  if (!card) return showToast('hint', '请先生成有效的锚点卡');
  const { nextFrom: from, nextTo: to } = horizon;
  const prompt = buildSegmentPlanPrompt({
    ...story,
    from,
    to,
    card,
    prevSegmentPath: previousSegment(segments, from),
    recentSummaryPaths: latestSummaryPaths(settled),
    today: localDay(),
  });
  handToAgentWindow(prompt, { workspaceId, stage: 'plan' });
}

/** Compares the newest chapters that the assistant began and the author finished. */
export async function distillPreferences(
  workspaceId: string,
  title: string,
  { chapters }: Pick<BookModel, 'chapters'>,
): Promise<void> {
  const { showToast, handToAgentWindow } = useApp.getState();
  const pairs: { chapter: number; originalPath: string; finalPath: string }[] = [];
  for (const { ch: chapter, path: finalPath } of chapters.toSorted((one, other) => other.ch - one.ch)) {
    const originalPath = assistantDraftPath(chapter);
    if ((await probeFile(workspaceId, originalPath, true)) === null) continue;
    pairs.push({ chapter, originalPath, finalPath });
    if (pairs.length === PREFERENCE_MIN_RECORDS) break;
  }
  if (pairs.length < PREFERENCE_MIN_RECORDS) {
    return showToast('hint', '还没有 3 章助手原稿，暂时不能提炼');
  }
  handToAgentWindow(buildPreferencePrompt({ title, pairs }), { workspaceId, stage: 'revise' });
}
