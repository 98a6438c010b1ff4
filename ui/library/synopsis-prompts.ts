/** From the author's own synopsis to the anchor card, and what a one-click book asks of each plan step. */

import { anchorCardLayout } from '../book/anchor-card-prompt';
import { ANCHOR_PATH, AUTHOR_SYNOPSIS_PATH } from '../book/layout';
import { applyTemplate } from './prompt-units';
import { STEP_HINT } from './texts/step-hints';

export const SYNOPSIS_MIN_CHARS = 30;
export const SYNOPSIS_MAX_CHARS = 1000;
/** The longest synopsis that the anchor card takes word for word. */
export const ANCHOR_SYNOPSIS_CHARS = 400;

interface AuthorSynopsis {
  readonly title: string;
  /** YYYY-MM-DD. */
  readonly today: string;
  readonly synopsis: string;
}

/** The file that keeps the author's synopsis word for word. */
export const authorSynopsisFile = ({ title, today, synopsis }: AuthorSynopsis): string =>
  ['# 作者简介（原文）', `- 书名：${title}`, `- 记录时间：${today}`, '', `${synopsis.trim()}\n`].join('\n');

interface CardFormat {
  /** Whether there is a card already. */
  readonly exists: boolean;
  readonly today: string;
}

/** The layout of a card made from the author's synopsis, as a prompt shows it. */
export const anchorCardFormat = ({ exists, today }: CardFormat): string[] => [
  ...anchorCardLayout({ exists, today }),
  '',
  '## 修订记录',
  `- ${today} · 按作者的简介生成`,
];

interface SynopsisAnchorInput extends AuthorSynopsis, CardFormat {
  readonly targetChapters?: number | null;
  /** What else the author wishes of this card. */
  readonly extra?: string;
  /** The wording that the book chose instead of the built-in one. */
  readonly variantBody?: string | null;
}

/** Has the assistant make the anchor card of the author's synopsis, without rewriting it. */
export function buildSynopsisAnchorPrompt(input: SynopsisAnchorInput): string {
  const { title, exists, today, targetChapters, variantBody } = input;
  const synopsis = input.synopsis.trim();
  const extra = input.extra?.trim();
  const isLong = synopsis.length > ANCHOR_SYNOPSIS_CHARS;
  const parts = {
    title,
    existsSection: exists
      ? `\`${ANCHOR_PATH}\` 已存在：先读它，在它的基础上按作者的简介修订；版本号加 1，并在「修订记录」末尾追加一行说明改了什么、为什么。`
      : '',
    synopsis,
    clippedNote: isLong
      ? `；原文超过 ${ANCHOR_SYNOPSIS_CHARS} 字，这里取前 ${ANCHOR_SYNOPSIS_CHARS} 字（在句子结尾处截断），并在修订记录里注明「作者原文见 ${AUTHOR_SYNOPSIS_PATH}」`
      : '',
    targetChaptersNote: targetChapters ? `（全书计划 ${targetChapters} 章，范围不得超过它）` : '',
    extraSection: extra ? `\n## 作者的额外要求\n${extra}` : '',
  };
  return [
    variantBody?.trim() ? applyTemplate(variantBody, parts) : builtinCore(parts),
    '',
    ...anchorCardFormat({ exists, today }),
    '',
    `写完只回复一句：「已写入 ${ANCHOR_PATH}」。`,
  ].join('\n');
}

interface CoreParts {
  readonly title: string;
  readonly existsSection: string;
  readonly synopsis: string;
  readonly clippedNote: string;
  readonly targetChaptersNote: string;
  readonly extraSection: string;
}

const builtinCore = (parts: CoreParts): string =>
  [
    `# 任务：以作者的简介为准，${parts.existsSection ? '修订' : '写'}《${parts.title}》的锚点卡`,
    '',
    '锚点卡是全书的简介和底线：后面每一步规划、每一章正文和每一次审稿都先看它，并且必须遵守。这一次作者已经写好了简介，简介就是事实：你要做的是把它整理成锚点卡，不是重新创作。',
    '',
    `## 作者的简介（原文，完整内容也存在 \`${AUTHOR_SYNOPSIS_PATH}\`）`,
    '```',
    parts.synopsis,
    '```',
    '',
    ...(parts.existsSection ? [parts.existsSection, ''] : []),
    '## 要求',
    '1. 一句话简介 ≤40 字：从作者的简介提炼——主角 + 处境 + 想要什么 + 最大的阻碍。',
    `2. 「简介」一节照抄作者的简介原文，不改写、不扩写、不润色${parts.clippedNote}。`,
    '3. 主线承诺 3–5 条：只写从简介里读得出来的，要具体，不写空泛的夸奖，不添加简介里没有的戏剧冲突。',
    '4. 结局锁：简介给出了结局方向就锁定这个方向（可以只锁方向，不写细节）；简介没有写到结局就写「未锁定」，不要替作者决定结局。',
    '5. 不可违背 ≤10 条：简介里写明的硬设定（金手指、世界规则、人物底线），加上题材的文风禁忌；需要禁用的词写成一行「禁：词1、词2」。',
    `6. 主线节点 3–8 个，编号 N1、N2……，取自简介里的主要事件；只给前半程的节点写章节范围，后面的写「待定」（半程规划）${parts.targetChaptersNote}。`,
    '7. 不添加简介里没有的设定、人物和世界规则；需要作者补充或确认的，在修订记录里写成一行「待作者确认：……」。',
    '8. 只写这一个文件，不改动其他文件。',
    ...(parts.extraSection ? [parts.extraSection] : []),
  ].join('\n');

/** What a one-click book asks of a plan step beyond its usual task; empty for anything else. */
export const oneClickStepHint = (stepKey: string): string =>
  Object.hasOwn(STEP_HINT, stepKey) ? `\n## 一键成书模式的要求\n${STEP_HINT[stepKey]}` : '';
