/** The rows of the plan that an author lays out before writing: hooks to plant and pay off, and thrills. */

import type { HookKind } from '../../common/records/hooks';
import { LABEL_LEVEL, type Level } from './ledgers';

export const HOOK_KINDS: readonly HookKind[] = ['plot', 'mystery', 'promise', 'threat', 'relation', 'item'];
export const HOOK_KIND_LABEL: Readonly<Record<HookKind, string>> = {
  plot: '剧情',
  mystery: '谜团',
  promise: '承诺',
  threat: '威胁',
  relation: '关系',
  item: '物件',
};
export const HOOK_KIND_HINT: Readonly<Record<HookKind, string>> = {
  plot: '一件事先露了头，后面才有下文',
  mystery: '一个没解开的谜：身世、真相、幕后是谁',
  promise: '有人立下的誓言 / 答应了要做的事',
  threat: '悬在头上、迟早会爆发的危险',
  relation: '人和人之间没说破的关系',
  item: '一件有来头的东西：宝物、信物、残卷',
};

/** What the two words mean, for authors and for the assistant. */
export const PLAN_EXPLAIN = {
  hook: '伏笔 = 前面先埋一个让读者好奇的「钩子」（一个谜、一件怪事、一个没兑现的承诺），后面某一章再把它揭晓或兑现。只埋不收，读者会觉得被骗；收得太晚，读者早就忘了。',
  thrill:
    '爽点 = 读者看了痛快的情节：当众打脸、逆袭翻盘、突破升级、夺得宝物、真相揭晓……爽点隔太久没有，读者就会弃书。',
} as const;

export const MAX_PLAN_HOOKS = 30;
export const MAX_PLAN_THRILLS = 80;
export const MAX_CHAPTER = 100_000;

/** 1 high, 2 medium, 3 low. */
export type HookPriority = 1 | 2 | 3;
export const HOOK_PRIORITY_LABEL: Readonly<Record<number, string>> = { 1: '高', 2: '中', 3: '低' };

/** A foreshadowing hook that is not planted yet. */
export interface PlanHook {
  /** Unique while the window runs. */
  readonly key: string;
  /** Its id in the ledger; only of a row that was loaded from there. */
  readonly id?: string;
  readonly title: string;
  /** The chapter in which it is to be planted. */
  readonly plant: number | null;
  /** The chapter in which it is to be paid off. */
  readonly due: number | null;
  /** What the reader will wonder. */
  readonly question: string;
  /** How it is planted and paid off. */
  readonly detail: string;
  readonly kind: HookKind;
  readonly priority: HookPriority;
  /** A row of the example plan. */
  readonly example?: boolean;
}

export interface PlanThrill {
  readonly key: string;
  /** The chapter near which it happens. */
  readonly chapter: number | null;
  /** One of the usual kinds or the author's own word. */
  readonly kind: string;
  readonly level: Level;
  /** What happens, in one sentence. */
  readonly note: string;
  readonly example?: boolean;
}

export interface HookPlan {
  readonly hooks: readonly PlanHook[];
  readonly thrills: readonly PlanThrill[];
}

export const emptyPlan = (): HookPlan => ({ hooks: [], thrills: [] });

let rows = 0;

const newPlanKey = (prefix: string): string => `${prefix}${Date.now().toString(36)}${(rows++).toString(36)}`;

export const blankHook = (overrides: Partial<PlanHook> = {}): PlanHook => ({
  key: newPlanKey('h'),
  title: '',
  plant: null,
  due: null,
  question: '',
  detail: '',
  kind: 'plot',
  priority: 2,
  ...overrides,
});

export const blankThrill = (overrides: Partial<PlanThrill> = {}): PlanThrill => ({
  key: newPlanKey('t'),
  chapter: null,
  kind: '',
  level: 2,
  note: '',
  ...overrides,
});

/** An example that shows an author what a plan looks like. */
export const templatePlan = (): HookPlan => ({
  hooks: [
    blankHook({
      title: '残卷的来历',
      plant: 3,
      due: 80,
      question: '这块残卷到底是什么？谁留下的？',
      detail: '第 3 章主角在废丹房捡到残卷，只露出半行字；第 80 章揭晓它是上古宗门的信物',
      kind: 'mystery',
      priority: 1,
      example: true,
    }),
    blankHook({
      title: '师尊为什么替主角挡灾',
      plant: 10,
      due: 120,
      question: '师尊为什么对一个废物弟子这么好？',
      kind: 'relation',
      example: true,
    }),
  ],
  thrills: [
    blankThrill({
      chapter: 5,
      kind: '打脸',
      note: '当众被嘲笑的主角，亮出第一手真本事',
      example: true,
    }),
    blankThrill({ chapter: 30, kind: '升级', level: 3, note: '第一次突破，全场震惊', example: true }),
  ],
});

/** The first number that counts chapters, not volumes: 第2卷第45-48章 is chapter 45. */
const CHAPTER_IN_TEXT = /\d+(?![\d\s]*卷)/;

/** A chapter number that an assistant or an author gave in any form. */
export function chapterNo(value: unknown): number | null {
  const number = typeof value === 'string' ? Number(CHAPTER_IN_TEXT.exec(value)?.[0]) : value;
  const isChapter = typeof number === 'number' && Number.isInteger(number);
  return isChapter && number >= 1 && number <= MAX_CHAPTER ? number : null;
}

/** How strong a thrill is; what says nothing counts as medium. */
export function levelOf(value: unknown): Level {
  if (typeof value === 'string') {
    const text = value.trim();
    const number = Number(text);
    return LABEL_LEVEL.get(text) ?? (Number.isFinite(number) ? levelOf(number) : 2);
  }
  if (typeof value !== 'number') return 2;
  return value >= 3 ? 3 : value >= 2 ? 2 : 1;
}
