/** How far the planning of a book is, told from what stands in its places. */

import type { NovelPlan, NovelPlanStep } from '../../common/records/plan';
import { nodeAt } from '../../common/tree';
import type { BookProfile } from '../book/book-profile';
import { deriveManuscript } from '../book/manuscript';
import { readTree } from '../book/tree';
import { splitChapterText } from '../chapter/chapter-text';
import { openingPath } from '../library/plan-step-prompt';
import type { Invoke } from '../state/request';
import { loadPlanningSources, type StepState, stepStateOf } from './plan-sources';
import { readPlanningFile } from './planning-file';

/** The last step: its product is the first chapter. */
export const OPENING = 'opening';

export type PlanStates = ReadonlyMap<string, StepState>;

interface StatesOf {
  readonly invoke: Invoke;
  readonly workspaceId: string;
  readonly plan: NovelPlan;
  readonly profile: Pick<BookProfile, 'manuscriptDir' | 'writeDir'>;
}

/** Never fails: what could not be read is an "error" of its own step. */
export async function loadPlanStates({ invoke, workspaceId, plan, profile }: StatesOf): Promise<PlanStates> {
  const { baseId, steps } = plan;
  const all = (state: StepState) => new Map(steps.map(({ key }) => [key, state]));
  const read = await Promise.all([
    readTree(invoke, workspaceId),
    baseId ? invoke('knowledge:entries', { baseId, includeDisabled: true }) : { items: [] },
  ]).catch(() => null);
  if (!read) return all('error');
  const [tree, { items: entries = [] }] = read;

  async function openingState(): Promise<StepState> {
    const chapter = deriveManuscript(tree, profile.manuscriptDir).chapters.find(({ ch }) => ch === 1);
    // The chapter that the wizard has just written is not in the catalogue yet.
    const path = chapter?.path ?? openingPath(profile);
    const file = await readPlanningFile(invoke, workspaceId, path, nodeAt(tree, path));
    return splitChapterText(file?.text ?? '').body.trim() ? 'content' : 'empty';
  }
  const stateOf = async (step: NovelPlanStep): Promise<StepState> =>
    step.key === OPENING
      ? openingState()
      : stepStateOf((await loadPlanningSources({ invoke, workspaceId, plan, step, tree, entries })).sources);
  return new Map(
    await Promise.all(
      steps.map(async (step) => [step.key, await stateOf(step).catch(() => 'error' as const)] as const),
    ),
  );
}

const LABELS: Readonly<Record<StepState, string>> = {
  error: '读取失败',
  different: '来源不一致',
  content: '已有内容',
  empty: '暂无内容',
};

export function stateLabel(key: string, state: StepState = 'empty'): string {
  if (key !== OPENING || state === 'error') return LABELS[state];
  return state === 'empty' ? '暂无正文' : '已有正文';
}

/** How many of the planning steps have a text. */
export function planSummary(steps: readonly NovelPlanStep[], states: PlanStates): string {
  const planned = steps.flatMap(({ key }) => (key === OPENING ? [] : (states.get(key) ?? 'empty')));
  const count = planned.filter((state) => state === 'content' || state === 'different').length;
  const isPartial = planned.includes('error');
  const what = `${isPartial ? '已读到' : '已有内容'} ${count} / ${planned.length} 项`;
  return `${what}${isPartial ? ' · 部分内容读取失败' : ''}。第九步是正文，单独查看。`;
}
