/** Checks what the assistant says of a reference: its evidence must stand there, and nothing may be copied. */

import { copyFinder } from '../book/copy-finder';
import { fail, lengthOf, oneOf, parseJson, writtenRecord, writtenText } from './checks';
import { DEFAULT_USE, inSlotOrder, readQuote } from './reference-draft';
import { type Level, type ReferenceItem, RISKS, SLOT_LABEL, SLOTS } from './reference-plan';

/** A chapter of the reference. */
export interface SourceSection {
  /** From 1. */
  readonly idx: number;
  readonly title: string;
  readonly text: string;
}

interface ReferenceResult {
  readonly summary: string;
  readonly warning: string;
  readonly items: readonly ReferenceItem[];
}

function readItem(value: unknown, sources: readonly SourceSection[], level: Level): ReferenceItem {
  const item = writtenRecord('写法', value);
  const slot = oneOf(SLOTS, item.slot, '写法类型无效');
  const name = `「${SLOT_LABEL[slot]}」`;
  if (!Array.isArray(item.quotes) || item.quotes.length > 3) return fail(`${name}短证据最多 3 条`);
  const quotes = item.quotes.map((each) => {
    const found = readQuote(each);
    const isThere = sources.some(
      ({ title, text }) => title.trim() === found.chapter && text.includes(found.quote),
    );
    return isThere ? found : fail(`${name}的短证据在所选章节里找不到：${found.quote}`);
  });
  const { exclusive } = item;
  if (!Array.isArray(exclusive) || exclusive.length > 12) return fail(`${name}原作专属最多 12 项`);
  const words = exclusive.map((word) => writtenText('原作专属', word, 1, 30));
  const risk = oneOf(RISKS, item.risk, `${name}照搬风险无效`);
  return {
    slot,
    original: writtenText('原作做法', item.original, 1, 300),
    quotes,
    transfer: writtenText('可带走的部分', item.transfer, 1, 300),
    exclusive: words,
    risk,
    use: DEFAULT_USE[level][slot],
    how: '',
  };
}

function checkTransfers(items: readonly ReferenceItem[], sources: readonly SourceSection[]): void {
  const words = new Set(items.flatMap(({ exclusive }) => exclusive).filter((word) => lengthOf(word) <= 10));
  const isCopied = copyFinder(sources);
  for (const { slot, transfer } of items) {
    const name = `「${SLOT_LABEL[slot]}」可带走的部分`;
    for (const word of words) if (transfer.includes(word)) fail(`${name}还含原书专名「${word}」`);
    if (isCopied(transfer)) fail(`${name}照抄了原文`);
  }
}

/** The techniques in slot order, each with its first use; fails with the first thing that is wrong. */
export function parseReferenceResult(
  raw: string,
  sources: readonly SourceSection[],
  level: Level,
): ReferenceResult {
  const result = writtenRecord('参考结果', parseJson(raw, '助手写的不是合法 JSON'));
  const summary = writtenText('摘要', result.summary, 1, 200);
  const warning = writtenText('提醒', result.warning, 0, 200);
  if (!Array.isArray(result.items) || result.items.length !== SLOTS.length) {
    return fail('参考结果应有 9 项写法');
  }
  const items = result.items.map((item) => readItem(item, sources, level));
  if (new Set(items.map(({ slot }) => slot)).size < SLOTS.length) fail('写法类型不能重复');
  checkTransfers(items, sources);
  return { summary, warning, items: inSlotOrder(items) };
}
