/** What a new book borrows from the craft of another: nine kinds of technique, never its people or events. */

import type { Fields } from '../../common/values';
import { fail, isWhole, listIn, oneOf, recordIn, textIn } from './checks';

/** In the order in which the items are shown. */
export const SLOT_LABEL = {
  'story-engine': '故事引擎',
  'plot-structure': '情节结构',
  'conflict-engine': '冲突引擎',
  'character-design': '角色设计',
  relationship: '关系模式',
  'world-mechanism': '世界机制',
  narrative: '叙事结构',
  'style-fingerprint': '文风指纹',
  'pacing-hooks': '节奏钩子',
} as const;

export type Slot = keyof typeof SLOT_LABEL;
export const SLOTS = Object.keys(SLOT_LABEL) as readonly Slot[];

export const LEVELS = ['light', 'medium', 'deep'] as const;
/** How far the new book goes from the reference. */
export type Level = (typeof LEVELS)[number];

export const USES = ['keep', 'adapt', 'mine', 'skip'] as const;
export type Use = (typeof USES)[number];

export const RISKS = ['low', 'mid', 'high'] as const;
export type Risk = (typeof RISKS)[number];

export interface ReferenceItem {
  readonly slot: Slot;
  /** What the reference does. */
  readonly original: string;
  readonly quotes: readonly { readonly chapter: string; readonly quote: string }[];
  /** The abstract technique that the new book takes. */
  readonly transfer: string;
  /** What belongs to the reference alone. */
  readonly exclusive: readonly string[];
  /** Of copying. */
  readonly risk: Risk;
  readonly use: Use;
  /** How the author changes it. */
  readonly how: string;
}

export interface ReferencePlan {
  readonly book: string;
  /** The part of it that was studied. */
  readonly range: string;
  readonly chars: number;
  readonly level: Level;
  /** One for each slot. */
  readonly items: readonly ReferenceItem[];
}

/** The most characters of a reference that one study takes. */
export const REF_MAX_CHARS = 20_000;

const NAME = '蓝图「参考书」';

function readItem(value: unknown): ReferenceItem {
  const item = recordIn(NAME, value);
  const slot = oneOf(SLOTS, item.slot, `${NAME}写法类型无效`);
  if (!Array.isArray(item.quotes) || item.quotes.length > 3) return fail(`${NAME}短证据最多 3 条`);
  const risk = oneOf(RISKS, item.risk, `${NAME}风险等级无效`);
  const use = oneOf(USES, item.use, `${NAME}使用方式无效`);
  const quotes = item.quotes.map((each) => {
    const { chapter, quote }: Fields = recordIn(NAME, each);
    return { chapter: textIn(NAME, chapter, 1, 60), quote: textIn(NAME, quote, 1, 40) };
  });
  return {
    slot,
    original: textIn(NAME, item.original, 1, 300),
    quotes,
    transfer: textIn(NAME, item.transfer, 1, 300),
    exclusive: listIn(NAME, item.exclusive, 0, 12, 30),
    risk,
    use,
    how: textIn(NAME, item.how, 0, 300),
  };
}

/** The plan inside a blueprint; fails with the first thing that is wrong. */
export function parseReference(value: unknown): ReferencePlan | null {
  if (value === null) return null;
  const plan = recordIn(NAME, value);
  const { chars } = plan;
  if (!isWhole(chars, 1, REF_MAX_CHARS)) return fail(`${NAME}字数应为 1–20000`);
  const level = oneOf(LEVELS, plan.level, `${NAME}改编程度无效`);
  if (!Array.isArray(plan.items) || plan.items.length !== SLOTS.length) {
    return fail(`${NAME}应有 9 项写法`);
  }
  const items = plan.items.map(readItem);
  if (new Set(items.map(({ slot }) => slot)).size < SLOTS.length) fail(`${NAME}写法类型不能重复`);
  const [book, range] = [textIn(NAME, plan.book, 1, 60), textIn(NAME, plan.range, 1, 60)];
  return { book, range, chars, level, items };
}

/** The proper names of the reference that fit into the banned words; of skipped items, too. */
export function shortExclusives({ items }: ReferencePlan): string[] {
  const names = items.flatMap(({ exclusive }) => exclusive);
  return [...new Set(names)].filter((name) => [...name].length <= 10 && !/[、，,\s]/u.test(name));
}

const MAX_BANNED = 30;

/** The banned words with the reference's own names before them. */
export function mergeReferenceBanned(words: readonly string[], plan: ReferencePlan): string[] {
  const required = shortExclusives(plan);
  if (required.length > MAX_BANNED) {
    fail(`参考书有 ${required.length} 个短专名，超过禁词上限 30 个。请缩小参考范围后重新拆解`);
  }
  const merged = [...new Set([...required, ...words])];
  return merged.length <= MAX_BANNED
    ? merged
    : fail(`参考书专名和助手禁词合计 ${merged.length} 个，超过上限 30 个。请让助手重做并减少其他禁词`);
}
