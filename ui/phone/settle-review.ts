/** The author confirms a chapter's settlement on the phone, item by item, over as many replies as it takes. */

import { settlePendingPath } from '../../common/chapter-review';
import { textFingerprint } from '../../common/text';
import { fieldsOf } from '../../common/values';
import {
  applyOneByOne,
  applySettle,
  ledgerCopies,
  otherSettled,
  type SettleContext,
  type SettleTally,
} from '../book/apply-settlement';
import { invalidateBookStats } from '../book/book-stats';
import { invalidateBookResources } from '../book/resources';
import { loadChapterPlan, planningText, saveConfirmedPlanningReview } from '../book/scene-plan';
import {
  knownOps,
  LEDGER_LISTS,
  opTitle,
  type SettleDone,
  type SettleResult,
  type SettleSelection,
} from '../book/settlement';
import { readWritingFile } from '../book/writing-file';
import type { GrowthPart } from '../settle/evidence';
import { logEdits } from '../settle/log-edits';
import { tallyText } from '../settle/settle-apply';
import { parseSettleRaw, settleResultHasContent } from '../settle/settle-result';
import { reviewItemError } from '../settle/settle-review';
import { loadSettleSources, type SettleSources } from '../settle/settle-sources';
import type { Invoke } from '../state/request';
import { questionName } from './answered';
import { phoneSettleReviewPath } from './phone-files';
import {
  closed,
  commandOf,
  indicesIn,
  type PhoneAnswer,
  type Replies,
  readJson,
  waiting,
  writeJson,
  written,
} from './phone-job';
import { latestCommand } from './run-commands';

type LedgerList = (typeof LEDGER_LISTS)[number];
type Indices = readonly number[];

interface Selection extends Readonly<Record<LedgerList | 'thrillIdx' | 'planningIdx', Indices>> {
  readonly saveSummary: boolean;
  readonly savePlanningInSummary: boolean;
  /** The result may name another chapter. */
  readonly allowDifferentChapter: boolean;
  readonly growth: Readonly<Record<GrowthPart, boolean>>;
}

/** The confirmation as its file keeps it; the phone draws its page from it. */
interface PhoneSettleConfirmFile {
  readonly chapter: number;
  readonly chapterPath: string;
  readonly bodyHash: number;
  readonly pendingHash: number;
  /** The adopted plan that the result was compared with. */
  readonly planning: string;
  readonly result: SettleResult;
  /** Why each comparison with the plan cannot be confirmed; null for one that can. */
  readonly reviewErrors: readonly (string | null)[];
  readonly hookTitles: readonly string[];
  done: Readonly<Record<LedgerList, Indices>>;
  /** What the summary and the comparisons said when they were last written. */
  summarySignature: string | null;
  reviewSignature: string | null;
  selection?: Selection;
  /** Once all is written: the answer, and the question that it answers. */
  ending?: { readonly turn: string; readonly replyBody: string };
}

export function parseSelection(text: string, result: SettleResult): Selection {
  const reply = commandOf(text, '【章节结算】', '请在手机结算页勾选后点击应用');
  const list = (value: unknown, items: readonly unknown[]) => {
    const indices = indicesIn(value, items.length);
    if (!indices) throw new Error('勾选内容无效，请刷新后重试');
    return indices;
  };
  const growth = fieldsOf(reply.growth);
  return {
    newIdx: list(reply.newIdx, result.newHookCandidates),
    opIdx: list(reply.opIdx, result.upsert),
    canonIdx: list(reply.canonIdx, result.canonUpdates),
    thrillIdx: list(reply.thrillIdx, result.thrills),
    planningIdx: list(reply.planningIdx, result.planningReview),
    saveSummary: reply.saveSummary === true,
    savePlanningInSummary: reply.savePlanningInSummary === true,
    allowDifferentChapter: reply.allowDifferentChapter === true,
    growth: {
      positions: growth.positions === true,
      breakthrough: growth.breakthrough === true,
      resources: growth.resources === true,
    },
  };
}

async function prepare(
  invoke: Invoke,
  workspaceId: string,
  chapter: number,
): Promise<PhoneSettleConfirmFile> {
  const sources = await loadSettleSources(invoke, workspaceId, chapter);
  const { chapterPath, growthLadder, hooks, plan } = sources;
  const pending = await readWritingFile(invoke, workspaceId, settlePendingPath(chapter));
  if (!pending?.trim()) throw new Error('还没有待确认的结算结果，请先生成并读取结果');
  const parsed = parseSettleRaw(pending, growthLadder);
  if (!parsed.ok) throw new Error(parsed.error);
  const { result } = parsed;
  if (!settleResultHasContent(result)) throw new Error('结算结果没有可确认的内容，请重新生成');
  const body = await readWritingFile(invoke, workspaceId, chapterPath);
  if (body === null) throw new Error('无法读取本章正文');
  return {
    chapter,
    chapterPath,
    result,
    bodyHash: textFingerprint(body),
    pendingHash: textFingerprint(pending),
    planning: planningText(plan, true),
    reviewErrors: result.planningReview.map((_, index) =>
      reviewItemError(result, index, sources, chapter, plan.adopted),
    ),
    hookTitles: result.upsert.map((op) => opTitle(op, hooks)),
    done: { newIdx: [], opIdx: [], canonIdx: [] },
    summarySignature: null,
    reviewSignature: null,
  };
}

const setsOf = (lists: Readonly<Record<LedgerList, Indices>>): SettleDone => ({
  newIdx: new Set(lists.newIdx),
  opIdx: new Set(lists.opIdx),
  canonIdx: new Set(lists.canonIdx),
});

interface Applying {
  readonly invoke: Invoke;
  readonly workspaceId: string;
  readonly bookTitle: string;
  readonly state: PhoneSettleConfirmFile;
  readonly selection: Selection;
  readonly save: () => Promise<void>;
}

/** Fails while the chapter or its result is not what the author has looked at. */
async function currentSources({
  invoke,
  workspaceId,
  state,
}: Applying): Promise<SettleSources & { readonly fullBody: string }> {
  const { chapter, chapterPath } = state;
  const sources = await loadSettleSources(invoke, workspaceId, chapter);
  const pending = await readWritingFile(invoke, workspaceId, settlePendingPath(chapter));
  if (!pending || textFingerprint(pending) !== state.pendingHash) {
    throw new Error('结算结果已变化，请重新读取并确认');
  }
  const body = await readWritingFile(invoke, workspaceId, chapterPath);
  const isSame = sources.chapterPath === chapterPath && body !== null;
  if (!isSame || textFingerprint(body) !== state.bodyHash) {
    throw new Error('本章正文已变化，请重新生成结算结果');
  }
  return { ...sources, fullBody: body };
}

/** Keeps the comparisons with the plan that the author confirmed. */
async function confirmPlanning(
  { workspaceId, state, selection, save }: Applying,
  { body, bodyTruncated }: SettleSources,
): Promise<void> {
  const { chapter, result, reviewErrors, planning } = state;
  const { planningIdx } = selection;
  if (planningIdx.length === 0) return;
  if (planningIdx.some((index) => reviewErrors[index])) {
    throw new Error('所选规划复盘缺少可核对的正文证据');
  }
  const signature = JSON.stringify(planningIdx);
  if (signature === state.reviewSignature) return;
  const plan = loadChapterPlan(workspaceId, chapter);
  if (!plan.adopted || planningText(plan, true) !== planning) throw new Error('本章规划已变化，请重新确认');
  const { saved, errors } = saveConfirmedPlanningReview({
    workspaceId,
    chapter,
    result,
    indices: new Set(planningIdx),
    body,
    bodyTruncated,
    comparedWith: planning,
    confirmedAt: new Date().toISOString(),
  });
  if (!saved) throw new Error(errors.join('；'));
  state.reviewSignature = signature;
  await save();
}

async function canonBaseFor(
  { invoke, workspaceId, bookTitle, state, selection }: Applying,
  { canonBase }: SettleSources,
): Promise<SettleContext['canonBase']> {
  const isNeeded = selection.canonIdx.some((index) => !state.done.canonIdx.includes(index));
  if (canonBase || !isNeeded) return canonBase;
  return invoke('knowledge:base-create', {
    name: `${bookTitle || '本书'} · 设定集`,
    kind: 'canon',
    workspaceId,
    description: '章节结算时写入的设定条目',
  });
}

interface Applied {
  readonly tally: SettleTally;
  /** What the assistant called hooks that the book does not have: they would fail for ever. */
  readonly unknown: readonly string[];
}

async function apply(asked: Applying): Promise<Applied> {
  const { invoke, workspaceId, state, save } = asked;
  const { chapter, result } = state;
  if (result.chapter !== null && result.chapter !== chapter && !asked.selection.allowDifferentChapter) {
    throw new Error(`结果标为第 ${result.chapter} 章，请确认章号后再应用`);
  }
  const sources = await currentSources(asked);
  const other = await otherSettled(invoke, workspaceId, { ch: chapter, path: state.chapterPath });
  if (other && asked.selection.saveSummary) {
    throw new Error(`第 ${chapter} 章有两个文件，现在的摘要是「${other}」的：请在电脑上结算这一章`);
  }
  const known = knownOps(result, sources.hooks);
  const isWritable = (index: number) => known.has(index) || state.done.opIdx.includes(index);
  const selection = { ...asked.selection, opIdx: asked.selection.opIdx.filter(isWritable) };
  const applying = { ...asked, selection };
  await confirmPlanning(applying, sources);
  const { hooks, canonEntries, growthLadder, settled, body, bodyTruncated } = sources;
  const context: SettleContext = {
    invoke,
    workspaceId,
    growthLadder,
    settled,
    bodyTruncated,
    chapterNo: chapter,
    chapterPath: state.chapterPath,
    chapterBody: body,
    canonBase: await canonBaseFor(applying, sources),
    ...ledgerCopies(hooks, canonEntries),
    createdByTitle: new Map(),
  };

  const remember = ({ newIdx, opIdx, canonIdx }: SettleDone) => {
    state.done = { newIdx: [...newIdx], opIdx: [...opIdx], canonIdx: [...canonIdx] };
    return save();
  };
  const items = await applyOneByOne(context, result, setsOf(selection), setsOf(state.done), remember);
  const isSummarySaved = await saveSummary(applying, context, sources.fullBody);
  const tally = { ...items, failed: items.failed + (isSummarySaved ? 0 : 1) };
  const lost = asked.selection.opIdx.filter((index) => !isWritable(index));
  return { tally, unknown: lost.map((index) => state.hookTitles[index] ?? '') };
}

/** Writes the chapter's summary when it would say something new; false when it could not be written. */
async function saveSummary(applying: Applying, context: SettleContext, fullBody: string): Promise<boolean> {
  const { invoke, workspaceId, state, selection, save } = applying;
  const { result } = state;
  const { newIdx, opIdx, thrillIdx, growth } = selection;
  const planningIdx = selection.savePlanningInSummary ? selection.planningIdx : [];
  const signature = JSON.stringify({ newIdx, opIdx, thrillIdx, planningIdx, growth });
  const isDue = selection.saveSummary && result.summary.trim() !== '' && signature !== state.summarySignature;
  if (!isDue) return true;
  const listed = setsOf({ newIdx, opIdx, canonIdx: [] });
  const wanted: SettleSelection = {
    ...listed,
    growth,
    saveSummary: true,
    thrillIdx: new Set(thrillIdx),
    planningIdx: new Set(planningIdx),
  };
  // The hooks that the summary lists are passed as done, so that they are not written again.
  const { summaryWritten } = await applySettle(context, result, wanted, listed);
  if (!summaryWritten) return false;
  // The log of the author's edits is a help alone: without it, the settlement has not failed.
  await logEdits(invoke, workspaceId, state.chapter, fullBody).catch(() => {});
  state.summarySignature = signature;
  await save();
  return true;
}

/** Deletes the result that is written now. A newer one by the assistant stays, and waits for the author. */
async function clearPending(
  invoke: Invoke,
  workspaceId: string,
  { chapter, pendingHash }: PhoneSettleConfirmFile,
): Promise<void> {
  const path = settlePendingPath(chapter);
  const pending = await readWritingFile(invoke, workspaceId, path);
  if (pending !== null && textFingerprint(pending) === pendingHash) {
    await invoke('node:delete', { workspaceId, path });
  }
}

async function end(
  invoke: Invoke,
  workspaceId: string,
  state: PhoneSettleConfirmFile,
  replyBody: string,
): Promise<PhoneAnswer> {
  await clearPending(invoke, workspaceId, state).catch(() => undefined);
  return written(closed(replyBody));
}

export async function runPhoneSettleReview(
  invoke: Invoke,
  workspaceId: string,
  chapter: number,
  annotationId: string,
  replies: Replies,
  bookTitle: string,
): Promise<PhoneAnswer> {
  const path = phoneSettleReviewPath(chapter, annotationId);
  const state = await readJson<PhoneSettleConfirmFile>(invoke, workspaceId, path);
  const { first, command, text } = latestCommand(replies);
  if (first) {
    if (state) return waiting('请在手机逐项核对结算结果并应用。');
    await writeJson(invoke, workspaceId, path, await prepare(invoke, workspaceId, chapter));
    return written(waiting('结算结果已准备好，请在手机逐项核对并应用。'));
  }
  if (command?.cmd === 'discard') return closed('已放弃这次确认，待确认的结算结果仍然保留。');
  if (!state) throw new Error('找不到手机确认记录，请重新发起确认');
  const turn = questionName({ annotationId, replies });
  // All was written before, but the phone never got the answer. It is given again: the result's file may be gone.
  if (state.ending?.turn === turn) return end(invoke, workspaceId, state, state.ending.replyBody);
  const selection = parseSelection(text, state.result);
  const chosen = [...LEDGER_LISTS, 'planningIdx' as const].some((list) => selection[list].length > 0);
  if (!chosen && !selection.saveSummary) throw new Error('请先勾选要写入的内容');
  state.selection = selection;
  const save = () => writeJson(invoke, workspaceId, path, state);
  await save();
  const applying = apply({ invoke, workspaceId, bookTitle, state, selection, save });
  // Also after a failure: some of it may have been written.
  const { tally, unknown } = await applying.finally(() => {
    invalidateBookResources(workspaceId, chapter);
    invalidateBookStats(workspaceId, chapter);
  });

  const left = unknown.length > 0 ? `；台账里没有「${unknown.join('」「')}」，没有写入` : '';
  const said = `已写入：${tallyText(tally)}${left}`;
  if (tally.failed > 0) {
    return written(waiting(`${said}；${tally.failed} 项失败，可在手机重试，已写入的不会重复。`));
  }
  const replyBody = `${said}。`;
  state.ending = { turn, replyBody };
  await save();
  return end(invoke, workspaceId, state, replyBody);
}
