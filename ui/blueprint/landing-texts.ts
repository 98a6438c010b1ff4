/** What a blueprint becomes in the book's plans: the anchor card and the products of the first three steps. */

import { stepResultPath } from '../book/layout';
import { type PlanStep, PRE_LADDER_KEYS } from '../oneclick/run-jobs';
import { type Blueprint, chosenTitle, LENGTH_NOTE } from './blueprint';
import { fail, lengthOf } from './checks';
import { isUsed } from './reference-draft';
import { SLOT_LABEL } from './reference-plan';

const BAN_LINES = 6;
const BAN_LINE_CHARS = 60;

/** The banned words on as few lines as the anchor card has room for. */
export function packBanned(words: readonly string[]): {
  readonly lines: readonly string[];
  readonly overflow: readonly string[];
} {
  const lines: string[] = [];
  for (const [at, word] of words.entries()) {
    const longer = lines.length > 0 ? `${lines.at(-1)}、${word}` : null;
    if (longer && lengthOf(longer) <= BAN_LINE_CHARS) lines[lines.length - 1] = longer;
    else if (lines.length < BAN_LINES) lines.push(`禁：${word}`);
    else return { lines, overflow: words.slice(at) };
  }
  return { lines, overflow: [] };
}

const itemsOf = (texts: readonly string[]) => texts.map((text) => `- ${text}`);

export function anchorCardText({ fields }: Blueprint, day: string): string {
  const rules = [...fields.antiTropes.value, ...packBanned(fields.banned.value).lines];
  return [
    ...['# 锚点卡', '- 版本：1', `- 更新时间：${day}`],
    ...['', '## 一句话简介', fields.oneLine.value],
    ...['', '## 简介', fields.synopsis.value],
    ...['', '## 主线承诺', ...itemsOf(fields.hooks.value.expect)],
    ...['', '## 结局锁', '未锁定'],
    ...['', '## 不可违背', ...itemsOf(rules)],
    ...['', '## 主线节点', ''],
  ].join('\n');
}

type Sections = Readonly<Record<string, readonly string[]>>;

function positionSections(blueprint: Blueprint): Sections {
  const { fields, track, length } = blueprint;
  const { options, chosen } = fields.titles.value;
  const others = options.filter((_, at) => at !== chosen);
  const { reason, ...style } = fields.style.value;
  const { wanChars, chapters, volumes } = length;
  const genre = `类型：${track.genre}；标签：${track.tags.join('、') || '无'}`;
  return {
    赛道与篇幅: [
      `- 频道：${track.channel || '未定'}；${genre}`,
      `- 篇幅：约 ${wanChars} 万字 · ${chapters} 章 · ${volumes} 卷${LENGTH_NOTE}`,
    ],
    书名: [chosenTitle(blueprint) + (others.length > 0 ? `（其他候选：${others.join(' / ')}）` : '')],
    一句话简介: [fields.oneLine.value],
    简介: [fields.synopsis.value],
    文风: [style.options[style.chosen]! + (reason ? `。选它的理由：${reason}` : '')],
  };
}

function ideaSections({ fields, reference }: Blueprint): Sections {
  const { surface, middle, core } = fields.conflict.value;
  const { loop, opening, expect } = fields.hooks.value;
  const borrowed = reference?.items ?? [];
  const banned = fields.banned.value;
  return {
    主角: [fields.protagonist.value],
    金手指: [fields.goldenFinger.value],
    核心冲突: [`- 表层：${surface}`, `- 中层：${middle}`, `- 核心：${core}`],
    爽点与钩子: [
      `- 爽点循环：${loop}`,
      `- 开篇钩子：${opening}`,
      ...expect.map((item) => `- 期待钩子：${item}`),
    ],
    反派分层: itemsOf(fields.villains.value),
    '反套路（这本书刻意不写什么）': itemsOf(fields.antiTropes.value),
    '借鉴的写法（只借机制，不借原书人物与事件）': borrowed
      .filter(isUsed)
      .map(({ slot, transfer, how }) => `- ${SLOT_LABEL[slot]}：${transfer}；怎么改：${how}`),
    '参考书专属元素（避免照搬，不是本书设定）': itemsOf([
      ...new Set(borrowed.flatMap(({ exclusive }) => exclusive)),
    ]),
    禁止出现: banned.length > 0 ? [banned.join('、')] : [],
  };
}

const SECTIONS: Readonly<Record<string, (blueprint: Blueprint) => Sections>> = {
  position: positionSections,
  idea: ideaSections,
  world: ({ fields }) => ({ 世界观与规则: [fields.world.value] }),
};

interface StepProduct {
  readonly key: string;
  readonly path: string;
  readonly text: string;
}

/** The products of the steps that a blueprint settles, for the steps as the service names them. */
export const stepProducts = (blueprint: Blueprint, steps: readonly PlanStep[], day: string): StepProduct[] =>
  PRE_LADDER_KEYS.map((key) => {
    const step = steps.find((each) => each.key === key) ?? fail(`规划步骤里没有「${key}」，没有写入这一步`);
    const sections = Object.entries(SECTIONS[key]!(blueprint)).filter(([, lines]) => lines.length > 0);
    const text = [
      `# ${step.title}`,
      `> 由蓝图模式写入（${day}），作者确认过的蓝图。`,
      '',
      ...sections.flatMap(([name, lines]) => [`## ${name}`, ...lines, '']),
    ].join('\n');
    return { key, path: stepResultPath(step.index, step.title), text };
  });
