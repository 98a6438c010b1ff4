/** From a book that the author admires to a blueprint: first its craft is taken apart, then a new book is made. */

import { messageOf } from '../../common/errors';
import { REF_PLAN_PATH } from '../book/layout';
import { askFor, removeFile, removeRoundFile, saveResult } from './ask';
import { type BlueprintFields, type BookChannel, bookLength, newBlueprint } from './blueprint';
import { replaceBlueprint } from './blueprint-file';
import { lengthOf } from './checks';
import { showBlueprintOf } from './drawer-store';
import { blocks, FIELD_RULES, FIELDS_SCHEMA, parseAllFields } from './frame';
import { lengthText } from './inspire';
import { isUsed, LEVEL_LABEL, OVERALL_DEFAULT, USE_LABEL, writeReferenceDraft } from './reference-draft';
import {
  type Level,
  mergeReferenceBanned,
  REF_MAX_CHARS,
  type ReferenceItem,
  type ReferencePlan,
  SLOT_LABEL,
  SLOTS,
  shortExclusives,
} from './reference-plan';
import { parseReferenceResult, type SourceSection } from './reference-result';
import { failure, type RoundDeps, type RoundFailure, type RoundResult, timeOf } from './round';

const SAVING_REFERENCE = '正在保存参考处置';

export interface Selection {
  readonly sections: readonly SourceSection[];
  readonly chars: number;
  /** Whether some of the chapters' text was too much. */
  readonly cut: boolean;
}

/** The chapters from..to, as much of them as one study takes. */
export function pickSections(all: readonly SourceSection[], from: number, to: number): Selection {
  const sections: SourceSection[] = [];
  let chars = 0;
  for (const section of all.filter(({ idx }) => idx >= from && idx <= to)) {
    const text = [...section.text];
    const room = REF_MAX_CHARS - chars;
    if (text.length > room) {
      if (room > 0) sections.push({ ...section, text: text.slice(0, room).join('') });
      return { sections, chars: REF_MAX_CHARS, cut: true };
    }
    sections.push(section);
    chars += text.length;
  }
  return { sections, chars, cut: false };
}

interface AnalysisInput {
  readonly bookTitle: string;
  readonly refTitle: string;
  /** The chosen chapters, in words. */
  readonly range: string;
  readonly genre: string;
  readonly channel?: BookChannel;
  readonly level: Level;
  readonly sections: readonly SourceSection[];
}

const charsOf = (sections: readonly SourceSection[]) =>
  sections.reduce((sum, { text }) => sum + lengthOf(text), 0);

const REFERENCE_SCHEMA = JSON.stringify(
  {
    summary: '…',
    warning: '',
    items: SLOTS.map((slot) => ({
      slot,
      original: '…',
      quotes: [{ chapter: '…', quote: '…' }],
      transfer: '…',
      exclusive: [],
      risk: 'low',
    })),
  },
  null,
  2,
);

function referenceBody(input: AnalysisInput): string {
  const { bookTitle, refTitle, range, genre, level, sections } = input;
  return blocks(
    '## 参考书',
    `《${refTitle}》，${range}，共 ${charsOf(sections)} 字（只用于拆写法，不是这本新书的事实）。`,
    sections.map(({ title, text }) => `### ${title}\n${text}`),
    '## 新书',
    `《${bookTitle}》，作者想写的题材：${genre}，改编程度：${LEVEL_LABEL[level].name}。`,
    '## 要求',
    '1. summary：用 ≤200 字说清参考书的核心写法。',
    '2. warning：如果作者想写的题材和参考书实际内容明显不符，或参考内容含暴力犯罪、未成年人危险行为等需要分级处理的描写，用 ≤200 字说明；没有就写空字符串。',
    `3. items：恰好 9 项，slot 依次是 ${SLOTS.map((slot) => `${slot}（${SLOT_LABEL[slot]}）`).join('、')}，每项：`,
    '- original：原作怎么做的，≤300 字；',
    '- quotes：0–3 条原文短证据，每条 ≤40 字，必须是上面原文里一字不差的片段，chapter 写它所在章的标题；',
    '- transfer：可以带到新书的抽象做法，≤300 字，不许出现原书的人名、地名、组织名，不许照抄原文；',
    '- exclusive：原作专属、新书不会用的元素，0–12 条，每条 ≤30 字；9 项合计不超过 30 个不同的短专名（≤10 字且不含逗号、空白）；',
    '- risk：照搬风险 low / mid / high。',
  );
}

type Analysis =
  | { readonly ok: true; readonly plan: ReferencePlan; readonly summary: string; readonly warning: string }
  | RoundFailure;

const clip = (text: string, length: number) => [...text.trim()].slice(0, length).join('').trim();

/** Takes the chapters apart and leaves a plan that the author can work on. */
export async function analyzeReference(deps: RoundDeps, ws: string, input: AnalysisInput): Promise<Analysis> {
  const { bookTitle, refTitle, range, genre, channel = '', level, sections } = input;
  const task = 'reference';
  const frame = { bookTitle, task, body: referenceBody(input), schema: REFERENCE_SCHEMA } as const;
  const result = await askFor(deps, ws, frame, (text) => parseReferenceResult(text, sections, level));
  if (!result.ok) return result;
  const { summary, warning, items } = result.value;
  // The shelf allows longer titles than the plan does.
  const plan = { book: clip(refTitle, 60), range, chars: charsOf(sections), level, items };
  const draft = { plan, summary, warning, overall: OVERALL_DEFAULT, genre, channel };
  const save = async () => void (await writeReferenceDraft(deps.invoke, ws, draft, null));
  const failed = await saveResult(deps, ws, { task, message: SAVING_REFERENCE, save });
  return failed ?? { ok: true, plan, summary, warning };
}

interface ReferenceInput {
  readonly bookTitle: string;
  readonly genre: string;
  readonly channel: BookChannel;
  readonly wanChars: number;
  readonly plan: ReferencePlan;
  readonly overall: string;
}

function itemText({ slot, use, transfer, how }: ReferenceItem): string {
  const lead = use === 'mine' ? '作者自己的设定' : '怎么改';
  return `${SLOT_LABEL[slot]}（${USE_LABEL[use].name}）：${transfer}；${lead}：${how || '按上面的做法'}`;
}

export function referenceBlueprintBody(input: ReferenceInput): string {
  const { genre, channel, wanChars, plan, overall } = input;
  const exclusive = new Set(plan.items.flatMap((item) => item.exclusive));
  return blocks(
    '## 起点',
    `- 赛道：${genre}；频道：${channel || '未定'}；篇幅：约 ${wanChars} 万字、${lengthText(bookLength(wanChars))}`,
    `- 参考书：《${plan.book}》（${plan.range}），改编程度：${LEVEL_LABEL[plan.level].name}`,
    '## 每一项写法怎么用',
    plan.items.filter(isUsed).map(itemText),
    '## 整体要求',
    overall,
    `禁止出现（原作专属）：${[...exclusive].join('、')}`,
    `其中这些短专名必须全部写入 fields.banned，连同其他禁词合计不超过 30 个：${shortExclusives(plan).join('、') || '无'}`,
    '## 各块的长度与写法',
    FIELD_RULES,
  );
}

/** A blueprint that cannot be saved is thrown; what the assistant wrote stays in its file then. */
export async function generateFromReference(
  deps: RoundDeps,
  ws: string,
  input: ReferenceInput,
): Promise<RoundResult> {
  const task = 'blueprint';
  const { bookTitle, genre, channel, wanChars, plan } = input;
  try {
    // Before anything is asked of the assistant: no answer could be used.
    mergeReferenceBanned([], plan);
  } catch (error) {
    return failure(messageOf(error));
  }
  const frame = { bookTitle, task, body: referenceBlueprintBody(input), schema: FIELDS_SCHEMA } as const;
  const result = await askFor(deps, ws, frame, (text): BlueprintFields => {
    const fields = parseAllFields(text);
    return { ...fields, banned: mergeReferenceBanned(fields.banned, plan) };
  });
  if (!result.ok) return result;
  const { text, value: fields } = result;
  const track = { genre, channel, tags: [] };
  const now = timeOf(deps);
  const blueprint = newBlueprint({ start: 'reference', wanChars, track, fields, reference: plan, now });
  await replaceBlueprint(deps.invoke, ws, blueprint);
  await removeRoundFile(deps, ws, task);
  await removeFile(deps, ws, REF_PLAN_PATH);
  showBlueprintOf(ws);
  return { ok: true, text };
}
