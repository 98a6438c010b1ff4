/** The summary file of a settled chapter. */

import type { HookStatus } from '../../common/records/hooks';
import { NO_RESOURCES } from './ledgers';
import { renderPlanningReview, selectedPlanningReview } from './planning-review';
import {
  ACTION_LABEL,
  canPlant,
  type HookOp,
  resolveOpTarget,
  type SettleResult,
  type SettleSelection,
} from './settlement';
import {
  renderCharactersSection,
  renderGrowthSection,
  renderMoodSection,
  renderOpenLoopsSection,
  renderProgressSection,
  renderThrillsSection,
  type StageNames,
} from './summary';

/** A working copy of a hook: it follows what is written to the ledger. */
export interface SettleHook {
  readonly id: string;
  readonly title: string;
  notes?: string | null;
  status?: HookStatus;
  plantedChapter?: number | null;
  lastAdvancedChapter?: number | null;
}

export interface SummaryContext {
  /** 0 when the chapter has no number. */
  readonly chapterNo: number;
  readonly chapterPath: string;
  /** The text that the settlement was made from. */
  readonly chapterBody?: string;
  readonly bodyTruncated?: boolean;
  /** Hooks created on the way are added. */
  readonly hooks: SettleHook[];
  /** From a title to the hook created for it; chapters that share the map see each other's hooks. */
  readonly createdByTitle?: Map<string, string>;
  readonly growthLadder: StageNames | null;
}

export const oneLine = (text: string): string => text.replace(/\s*[\r\n]+\s*/g, ' ').trim();

/** The line by which a summary says what it was made from. */
export const fileLine = (chapterPath: string): string => `- 文件：\`${chapterPath}\``;

/** The chapter's summary file. */
export function renderSummaryFile(
  context: SummaryContext,
  result: SettleResult,
  selection: SettleSelection,
  now = new Date(),
): string {
  const { chapterNo, chapterPath, growthLadder } = context;
  const chosen = <Item>(items: readonly Item[], indices: ReadonlySet<number>) =>
    items.filter((_, index) => indices.has(index));
  const list = (heading: string, items: readonly unknown[], lines: readonly string[]) =>
    items.length > 0 ? [`## ${heading}`, ...lines.map((line) => `- ${oneLine(line)}`)].join('\n') : '';

  const ops = chosen(result.upsert, selection.opIdx).map((op) =>
    [ACTION_LABEL[op.action] ?? op.action, titleOf(op, context), op.note].filter(Boolean).join(' · '),
  );
  const planted = chosen(result.newHookCandidates, selection.newIdx)
    .filter(canPlant)
    .map(({ title, detail, dueChapter }) => {
      const due = dueChapter === null ? '' : `（计划第 ${dueChapter} 章收）`;
      return `${title}${due}${detail && ` · ${detail}`}`;
    });
  const thrills = selection.thrillIdx ? chosen(result.thrills, selection.thrillIdx) : result.thrills;
  return [
    `# 第 ${chapterNo} 章结算`,
    fileLine(chapterPath),
    `- 结算时间：${now.toLocaleString('zh-CN')}`,
    `## 摘要\n${result.summary.trim()}`,
    list('伏笔变动', result.upsert, ops),
    list('本章新埋', result.newHookCandidates, planted),
    renderProgressSection(result.progress),
    renderCharactersSection(result.characterStates),
    renderOpenLoopsSection(result.openLoops),
    renderMoodSection(result.mood),
    renderGrowthSection(chosenGrowth(result, selection), growthLadder),
    renderThrillsSection(thrills),
    renderPlanningReview(confirmedReview(context, result, selection)),
  ]
    .filter(Boolean)
    .join('\n');
}

function titleOf(op: HookOp, context: SummaryContext): string {
  const id = resolveOpTarget(op, context);
  const hook = context.hooks.find((each) => each.id === id);
  return hook?.title || op.hookTitle || op.hookId.slice(0, 8) || '未知伏笔';
}

function chosenGrowth({ growth }: SettleResult, { growth: choice = {} }: SettleSelection) {
  if (!growth) return null;
  return {
    positions: choice.positions === false ? {} : growth.positions,
    breakthrough: choice.breakthrough === false ? null : growth.breakthrough,
    resources: choice.resources === false ? NO_RESOURCES : growth.resources,
  };
}

function confirmedReview(context: SummaryContext, result: SettleResult, selection: SettleSelection) {
  const { chapterNo, chapterBody, bodyTruncated } = context;
  const isOther = result.chapter !== null && result.chapter !== chapterNo;
  if (chapterBody === undefined || isOther) return [];
  return selectedPlanningReview(result, selection.planningIdx ?? [], chapterBody, bodyTruncated).items;
}
