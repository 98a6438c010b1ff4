/** Asks the assistant for a better version of one completed planning step, and reads what it answers. */

import type { NovelPlanStep } from '../../common/records/plan';
import type { BookProfile } from '../book/book-profile';
import { planningReviewPath } from '../book/layout';
import { composeStepPrompt } from '../library/plan-step-prompt';
import type { Invoke } from '../state/request';

/** Parts the suggested text from the report on it. */
const MARKER = '<!-- 规划核对说明 -->';

interface ReviewOf {
  readonly invoke: Invoke;
  readonly workspaceId: string;
  readonly planId: string;
  readonly step: Pick<NovelPlanStep, 'key' | 'index' | 'title'>;
  /** The book's title. */
  readonly title: string;
  /** What the author asks for. */
  readonly hint: string;
  /** The text to start from. */
  readonly original: string;
  readonly profile: BookProfile;
}

interface PlanReviewTask {
  /** Where the assistant leaves its advice. */
  readonly resultPath: string;
  /** Names of the writing methods that go along. */
  readonly skills: readonly string[];
  readonly prompt: string;
}

export async function composePlanningReview({
  invoke,
  workspaceId,
  planId,
  step,
  title,
  hint,
  original,
  profile,
}: ReviewOf): Promise<PlanReviewTask> {
  const { dto, prompt, bound } = await composeStepPrompt({
    invoke,
    workspaceId,
    planId,
    title,
    hint,
    profile,
    stepKey: step.key,
    editCompleted: true,
  });
  const isCompleted = dto.steps.some(({ key, completed }) => key === step.key && completed);
  if (dto.workspaceId !== workspaceId || !isCompleted) {
    throw new Error('本书规划已变化，请重新打开规划中心');
  }
  const resultPath = planningReviewPath(planId, step);
  const manuscript = profile.manuscriptDir || profile.writeDir || '正文';
  return {
    resultPath,
    skills: bound.skills.map(({ name }) => name),
    prompt: [
      prompt,
      `## 本次任务：单独完善「${step.title}」
以作者选定的当前内容为底稿，按作者要求生成一份完整的建议稿。其他规划仅用于核对，不要修改。

【当前内容】
${original.trim() || '暂无内容，请从头规划。'}`,
      `## 对照已写正文
先核对本书相关的规划、设定、锚点卡、成长阶梯和章节结算；再到正文目录「${manuscript}」里找出这次修改涉及的章节，读取需要的正文。列出具体冲突，每条写明依据的章节或材料，并给出处理建议；读不到的正文或材料，如实列出没有核对的范围，不要声称已经核对。`,
      `## 结果与确认
只写入一个建议文件：\`${resultPath}\`。先写完整的建议稿，再单独一行写 \`${MARKER}\`，然后写核对过的材料、具体冲突、可能受影响的其他规划，以及没有核对的范围。不要修改正式规划、设定、其他章节或正文；等待作者确认采纳。`,
    ].join('\n\n'),
  };
}

interface PlanningAdvice {
  readonly suggestion: string;
  readonly report: string;
}

export function parsePlanningReview(text: string): PlanningAdvice {
  const at = text.lastIndexOf(MARKER);
  if (at < 0) return { suggestion: text.trim(), report: '' };
  return { suggestion: text.slice(0, at).trim(), report: text.slice(at + MARKER.length).trim() };
}
