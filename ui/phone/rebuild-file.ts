/** A rebuild of a book's ledgers as its file keeps it from one reply to the next; the phone draws its page from it. */

import { type Fields, fieldsOf } from '../../common/values';
import { type HookNames, LEDGER_LISTS, opTitle, type SettleDone } from '../book/settlement';
import { GROWTH_PARTS, type GrowthPart } from '../settle/evidence';
import {
  type GrowthReviewRow,
  growthReviewRows,
  ITEM_LISTS,
  type ItemList,
  type RebuildReviewRow,
} from '../settle/rebuild-review';
import type { Invoke } from '../state/request';
import { phoneRebuildSnapshotPath } from './phone-files';
import { indicesIn, readJson, writeJson } from './phone-job';

type Indices = readonly number[];
type Lists<Name extends string> = Readonly<Record<Name, Indices>>;
type GrowthChoice = Readonly<Record<GrowthPart, boolean>>;

export interface BatchChapter {
  readonly ch: number;
  readonly path: string;
  readonly name: string;
  readonly hash: number;
  readonly chars: number;
  readonly truncated: boolean;
  /** Null while the chapter has no summary. */
  summaryHash: number | null;
  /** This workbench has written the summary. */
  summaryWritten?: true;
}

interface StoredRow extends Omit<RebuildReviewRow, 'sel' | 'done'> {
  readonly sel: Lists<ItemList> & { readonly growth?: GrowthChoice };
  readonly done: Lists<keyof SettleDone>;
  /** For display, like the titles. */
  readonly growthRows: readonly GrowthReviewRow[];
  readonly hookTitles: readonly string[];
}

export interface RebuildSnapshot {
  readonly from: number;
  readonly to: number;
  readonly budget: number;
  readonly batch: readonly BatchChapter[];
  /** Chapters without any text. */
  readonly empty: readonly number[];
  /** An analysis must be of this very batch. */
  readonly batchToken: string;
  phase: 'prepared' | 'review' | 'applied';
  /** The next review begins with nothing ticked: some of it is in the book already. */
  readonly reviewWithoutDefaults?: true;
  resultSource?: string;
  resultFile?: string;
  resultHash?: number;
  missing?: readonly number[];
  extra?: readonly number[];
  review?: readonly StoredRow[];
}

export const saveSnapshot = (invoke: Invoke, workspaceId: string, id: string, snapshot: RebuildSnapshot) =>
  writeJson(invoke, workspaceId, phoneRebuildSnapshotPath(id), snapshot);

export async function loadSnapshot(
  invoke: Invoke,
  workspaceId: string,
  id: string,
): Promise<RebuildSnapshot> {
  const snapshot = await readJson<RebuildSnapshot>(invoke, workspaceId, phoneRebuildSnapshotPath(id));
  if (!snapshot) throw new Error('找不到重建工作台，请重新连接。');
  return snapshot;
}

const listsOf = <Name extends string>(
  sets: Readonly<Record<Name, ReadonlySet<number>>>,
  names: readonly Name[],
) => Object.fromEntries(names.map((name) => [name, [...sets[name]]])) as unknown as Lists<Name>;
const setsOf = <Name extends string>(lists: Lists<Name>, names: readonly Name[]) =>
  Object.fromEntries(names.map((name) => [name, new Set(lists[name])])) as unknown as Readonly<
    Record<Name, ReadonlySet<number>>
  >;

export function serializeReview(
  rows: readonly RebuildReviewRow[],
  hooks: HookNames['hooks'],
): readonly StoredRow[] {
  return rows.map((row) => ({
    ...row,
    sel: { ...listsOf(row.sel, ITEM_LISTS), ...(row.sel.growth ? { growth: row.sel.growth } : {}) },
    done: listsOf(row.done, LEDGER_LISTS),
    growthRows: growthReviewRows(row),
    hookTitles: row.result.upsert.map((op) => opTitle(op, hooks)),
  }));
}

const rowOf = ({ growthRows: _, hookTitles: __, sel, done, ...row }: StoredRow): RebuildReviewRow => ({
  ...row,
  sel: { ...setsOf(sel, ITEM_LISTS), ...(sel.growth ? { growth: sel.growth } : {}) },
  done: setsOf(done, LEDGER_LISTS),
});

function growthIn(value: unknown, badId: StoredRow['growthBadId']): GrowthChoice {
  const growth = fieldsOf(value);
  const isChosen = (part: GrowthPart) => growth[part] === true && !badId?.[part];
  return Object.fromEntries(GROWTH_PARTS.map((part) => [part, isChosen(part)])) as GrowthChoice;
}

/** The review with the author's ticks and summaries; fails with the first thing that is not sound. */
export function readSelections(value: unknown, review: readonly StoredRow[]): RebuildReviewRow[] {
  if (!Array.isArray(value) || value.length !== review.length) {
    throw new Error('勾选内容已变化，请刷新后重试。');
  }
  return review.map((stored, place) => withSelection(rowOf(stored), fieldsOf(value[place])));
}

function withSelection(row: RebuildReviewRow, sent: Fields): RebuildReviewRow {
  const { ch, result, done } = row;
  if (sent.ch !== ch) throw new Error('章节顺序已变化，请刷新后重试。');
  const items: Readonly<Record<ItemList, readonly unknown[]>> = {
    newIdx: result.newHookCandidates,
    opIdx: result.upsert,
    canonIdx: result.canonUpdates,
    thrillIdx: result.thrills,
  };
  const chosen = (list: ItemList) => {
    const indices = indicesIn(sent[list], items[list].length);
    if (!indices) throw new Error('勾选内容无效，请刷新后重试。');
    return indices;
  };
  const sel = {
    newIdx: new Set([...chosen('newIdx'), ...done.newIdx]),
    opIdx: new Set([...chosen('opIdx'), ...done.opIdx]),
    canonIdx: new Set([...chosen('canonIdx'), ...done.canonIdx]),
    thrillIdx: new Set(chosen('thrillIdx')),
  };
  const { summary = result.summary } = sent;
  if (typeof summary !== 'string') throw new Error(`第 ${ch} 章摘要无效。`);
  if (summary.trim() === '') throw new Error(`请先补充第 ${ch} 章摘要，再写回本批。`);
  const growth = row.sel.growth && growthIn(sent.growth, row.growthBadId);
  return { ...row, result: { ...result, summary }, sel: { ...sel, ...(growth ? { growth } : {}) } };
}
