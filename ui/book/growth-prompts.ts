/** What keeps the growth ladder up to date: the assistant is asked to review it or to fill in stages. */

import { ANCHOR_PATH, LADDER_PATH } from './layout';

const DONE = `写完只回复一句「已更新 ${LADDER_PATH}」。`;

interface LadderDetailTask {
  /** The book's title. */
  readonly title: string;
  /** The local date, YYYY-MM-DD. */
  readonly today: string;
  readonly stageIds: readonly string[];
  /** The anchor card that the ladder follows; it stays as it is. */
  readonly anchor: number;
  readonly targetChapters?: number | null;
  readonly currentChapter?: number | null;
}

function buildLadderDetailPrompt(task: LadderDetailTask): string {
  const { title, today, stageIds, anchor, targetChapters, currentChapter } = task;
  const limit = targetChapters ? `（全书计划 ${targetChapters} 章）` : '';
  return [
    `# 任务：补全《${title}》成长阶梯的阶段细节`,
    '',
    `先读 \`${ANCHOR_PATH}\`、\`${LADDER_PATH}\` 和最近几章的摘要（\`章节结算/…-摘要.md\`）。`,
    `只补下面列出的阶段：${stageIds.join('、') || '（没有指定阶段）'}`,
    '- 每个阶段补上「能力」和「参照」（同阶对比、寿命、地位等）。',
    '- 适用于这些阶段的资源，补上「获取」「稀缺」「争夺」「风险」。',
    `- 阶段总表里对应的行如果还是「待定」，按实际进度换成具体的章节范围：不超过计划章数${limit}，并与上一行首尾相接。目前写到第 ${currentChapter || 0} 章。`,
    '其余内容保持原样；不要改动任何别的文件（包括锚点卡和摘要）。',
    `头部版本号 +1，更新时间改为 ${today}；锚点版本保持 ${anchor || 1}。`,
    DONE,
  ].join('\n');
}

interface LadderReviewTask {
  readonly title: string;
  /** What the anchor card's version is, in words. */
  readonly anchor: string;
  /** What the ladder's version is and which card it follows, in words. */
  readonly ladder: string;
}

const buildLadderReviewPrompt = ({ title, anchor, ladder }: LadderReviewTask): string =>
  [
    `# 任务：复核《${title}》成长阶梯与简介锚点`,
    '',
    `先读 \`${ANCHOR_PATH}\` 和 \`${LADDER_PATH}\`，把两者冲突的地方逐条列出来并解决：简介里的承诺、结局锁、主线节点，与成长阶梯对不上的都算。`,
    `只做最小的修订，保留作者手改过的其他内容；只改 \`${LADDER_PATH}\` 这一个文件。`,
    '头部「锚点版本」改成当前锚点卡版本，版本号 +1，更新时间改为今天。',
    DONE,
    `当前锚点卡版本：${anchor}`,
    `当前阶梯版本与基于的锚点版本：${ladder}`,
  ].join('\n');

interface StageState {
  readonly title: string;
  readonly today: string;
  readonly ladderVersion: number;
  readonly ladderAnchorVersion: number;
  readonly anchorVersion: number;
  readonly detailMissing: readonly string[];
  readonly targetChapters?: number | null;
  readonly currentChapter?: number | null;
}

export interface GrowthPrompts {
  readonly review: string | null;
  readonly detail: string | null;
}

/** The prompts that a book's growth ladder needs now. */
export function growthActionPrompts(state: StageState): GrowthPrompts {
  const { title, today, ladderVersion, ladderAnchorVersion, anchorVersion, detailMissing } = state;
  const { targetChapters, currentChapter } = state;
  const review = buildLadderReviewPrompt({
    title,
    anchor: String(anchorVersion),
    ladder: `版本 ${ladderVersion}，基于锚点版本 ${ladderAnchorVersion}`,
  });
  const detail = buildLadderDetailPrompt({
    title,
    today,
    stageIds: detailMissing,
    // Filling in stages is no review: a ladder that follows an older card still does so afterwards.
    anchor: ladderAnchorVersion || anchorVersion,
    targetChapters,
    currentChapter,
  });
  return {
    review: ladderAnchorVersion < anchorVersion ? review : null,
    detail: detailMissing.length > 0 ? detail : null,
  };
}
