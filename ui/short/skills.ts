/** The writing method that goes with each step of a short story, out of the author's skill library. */

import {
  type BoundSkill,
  pickBoundSkills,
  readSkillLibrary,
  type SkillLibraryItem,
  skillLines,
} from '../library/skill-binding';
import { withJobSkills } from '../oneclick/job-run';
import type { Invoke } from '../state/request';
import type { ShortJob, ShortJobKind, ShortRun } from './run-model';

const SHORT_BUILTIN_SKILL = {
  craft: 'novel-short-story',
  revise: 'novel-short-revision',
} as const;

type SkilledStep = Exclude<ShortJobKind, 'assemble'>;

const { craft, revise } = SHORT_BUILTIN_SKILL;

const SHORT_SKILL_BINDINGS: Readonly<Record<SkilledStep, readonly string[]>> = {
  seed: [craft],
  card: [craft],
  write: [craft],
  audit: [revise],
  revise: [revise],
};

const USAGE: Readonly<Record<SkilledStep, string>> = {
  seed: '用这份方法出选题候选：每个候选的冲突、情绪与分节体量要符合番茄短篇的写法；方法里的例子只观察不复刻。',
  card: '用这份方法校准题材承诺、开篇钩子、反转到不到位、结局收不收得住；分节要能撑住一次读完，不要按长篇的卷章节奏来拆。',
  write:
    '用这份方法写这一节：开头就进冲突，段落短、对话推着走，节末留一个让人想点下一节的东西。它是方法不是设定，人物、情节和事实以创作卡为准。',
  audit: '按这份方法逐项自检，问题按 blocker / major / minor 分级；没有证据的猜测不要写成问题。',
  revise: '按这份方法只做最小改动：只处理勾选的问题，不改文风、不顺手重写无关段落。',
};

export const pickShortSkills = (items: readonly SkillLibraryItem[], step: SkilledStep): BoundSkill[] =>
  pickBoundSkills(items, SHORT_SKILL_BINDINGS[step], step).skills.map((skill) => ({
    ...skill,
    usage: USAGE[step],
  }));

function shortSkillBlock(skills: readonly BoundSkill[]): string {
  if (skills.length === 0) return '';
  return [
    `## 本步自动带上的写作方法（栖墨短篇 Skill：${skills.map(({ name }) => name).join('、')}）`,
    '这些是写作方法，不是这本书的设定：人物、情节与事实以创作卡和作者的简介为准；作者手写的要求与本任务的硬性要求优先。',
    ...skillLines(skills),
  ].join('\n');
}

interface SkillTools {
  readonly deps: { readonly invoke: Invoke };
  update(workspaceId: string, change: (run: ShortRun) => ShortRun): unknown;
}

/** The prompt with the step's method behind it; the job remembers what it took along. */
export async function withSkills(
  { deps, update }: SkillTools,
  workspaceId: string,
  job: ShortJob,
  step: SkilledStep,
  prompt: string,
): Promise<string> {
  const skills = pickShortSkills((await readSkillLibrary(deps.invoke)) ?? [], step);
  if (skills.length === 0) return prompt;
  const names = skills.map(({ name }) => name);
  update(workspaceId, (run) => withJobSkills(run, job.id, names));
  return `${prompt}\n\n${shortSkillBlock(skills)}`;
}
