/** Growth that is recorded afterwards for chapters already written: reading it, and keeping only what is proved. */

import { fieldsOf, textOf } from '../../common/values';
import { extractAgentJson } from '../book/agent-json';
import { findProtagonist, type GrowthLadder, parseGrowthLadder } from '../book/growth-ladder';
import { LADDER_PATH } from '../book/layout';
import { type GrowthEvidence, type GrowthFacts, NO_RESOURCES, normalizeGrowth } from '../book/ledgers';
import {
  type EvidenceState,
  GROWTH_PART_LABEL,
  GROWTH_PARTS,
  type GrowthPart,
  type GrowthPartCheck,
  verifyGrowthParts,
} from '../settle/evidence';
import { chapterObjects, compareChapters } from '../settle/rebuild-result';

/** How many of the latest settled chapters get their growth recorded. */
export const BACKFILL_TAIL_OPTIONS = [0, 3, 5, 10] as const;
export const BACKFILL_TAIL_DEFAULT = 5;

type BackfillPart = GrowthPart | 'chapter';
export const BACKFILL_PART_LABEL: Readonly<Record<BackfillPart, string>> = {
  ...GROWTH_PART_LABEL,
  chapter: '整章',
};

interface GrowthBackfill {
  readonly byChapter: ReadonlyMap<
    number,
    { readonly growth: GrowthFacts | null; readonly evidence: GrowthEvidence }
  >;
  readonly missing: readonly number[];
  readonly extra: readonly number[];
}

function objectsIn(raw: string): readonly unknown[] {
  try {
    return chapterObjects(extractAgentJson(raw));
  } catch {
    return [];
  }
}

/** Never fails: a text that cannot be read has no chapters. */
export function parseGrowthBackfill(raw: string, expected: readonly number[]): GrowthBackfill {
  const byChapter = new Map<number, { growth: GrowthFacts | null; evidence: GrowthEvidence }>();
  for (const item of objectsIn(raw)) {
    const { chapter, growth, evidence } = fieldsOf(item);
    if (typeof chapter !== 'number' || !Number.isInteger(chapter) || byChapter.has(chapter)) continue;
    const { positions, breakthrough, resources } = fieldsOf(evidence);
    byChapter.set(chapter, {
      growth: normalizeGrowth(growth),
      evidence: {
        positions: textOf(positions),
        breakthrough: textOf(breakthrough),
        resources: textOf(resources),
      },
    });
  }
  return { byChapter, ...compareChapters(byChapter.keys(), expected) };
}

/** The growth of a chapter as far as its text proves it. */
interface BackfillRow {
  readonly ch: number;
  readonly facts: GrowthFacts;
  readonly ev: Readonly<Record<GrowthPart, EvidenceState>>;
}

interface BackfillDrop {
  readonly ch: number;
  readonly part: BackfillPart;
  readonly reason: '结果里没有这章' | '没给依据' | '依据对不上' | '阶段编号不在阶梯里';
}

export interface VerifiedBackfill {
  readonly rows: readonly BackfillRow[];
  readonly dropped: readonly BackfillDrop[];
}

function whyDropped({ state, badId }: GrowthPartCheck): BackfillDrop['reason'] | null {
  if (state === 'none') return '没给依据';
  if (state === 'unverified') return '依据对不上';
  return badId ? '阶段编号不在阶梯里' : null;
}

export function verifyBackfill(
  { byChapter, extra }: GrowthBackfill,
  texts: ReadonlyMap<number, string>,
  ladder: Pick<GrowthLadder, 'ladders'>,
  expected: readonly number[] = [...texts.keys()],
): VerifiedBackfill {
  const rows: BackfillRow[] = [];
  const dropped: BackfillDrop[] = [];
  for (const ch of expected) {
    const entry = byChapter.get(ch);
    if (!entry?.growth) {
      dropped.push({ ch, part: 'chapter', reason: entry ? '没给依据' : '结果里没有这章' });
      continue;
    }
    const { growth, evidence } = entry;
    const checks = verifyGrowthParts(growth, evidence, texts.get(ch) ?? '', ladder);
    const kept = new Set<GrowthPart>();
    for (const part of GROWTH_PARTS.filter((each) => checks[each].present)) {
      const reason = whyDropped(checks[part]);
      if (reason) dropped.push({ ch, part, reason });
      else kept.add(part);
    }
    if (kept.size === 0) continue;
    rows.push({
      ch,
      facts: {
        positions: kept.has('positions') ? growth.positions : {},
        breakthrough: kept.has('breakthrough') ? growth.breakthrough : null,
        resources: kept.has('resources') ? growth.resources : NO_RESOURCES,
      },
      ev: {
        positions: checks.positions.state,
        breakthrough: checks.breakthrough.state,
        resources: checks.resources.state,
      },
    });
  }
  for (const ch of extra) dropped.push({ ch, part: 'chapter', reason: '结果里没有这章' });
  return { rows, dropped };
}

/** As much of a run as tells where its growth results lie. */
interface BackfillRun {
  readonly jobs: readonly {
    readonly kind: string;
    readonly status: string;
    readonly chapters?: readonly number[];
    readonly resultPath?: string;
  }[];
  readonly backfill?: { readonly targets: readonly { readonly ch: number; readonly bodyPath: string }[] };
}

interface BackfillReader {
  read(workspaceId: string, path: string): Promise<string | null>;
}

const isReadable = ({ kind, status }: BackfillRun['jobs'][number]) =>
  kind === 'growth-batch' && (status === 'done' || status === 'skipped');

/** The proved growth of a whole run, one row for each chapter. */
export async function collectBackfillRows(
  workspaceId: string,
  run: BackfillRun,
  { read }: BackfillReader,
): Promise<VerifiedBackfill> {
  const ladder = parseGrowthLadder((await read(workspaceId, LADDER_PATH)) ?? '');
  if (!ladder || !findProtagonist(ladder)) return { rows: [], dropped: [] };
  const paths = new Map(run.backfill?.targets.map(({ ch, bodyPath }) => [ch, bodyPath]));
  const rows = new Map<number, BackfillRow>();
  const dropped: BackfillDrop[] = [];
  for (const { resultPath, chapters = [] } of run.jobs.filter(isReadable)) {
    const raw = resultPath && (await read(workspaceId, resultPath));
    if (!raw) continue;
    const expected = chapters.filter((ch) => paths.has(ch));
    const texts = new Map<number, string>();
    for (const ch of expected) {
      const text = await read(workspaceId, paths.get(ch)!);
      if (text !== null) texts.set(ch, text);
    }
    const verified = verifyBackfill(parseGrowthBackfill(raw, expected), texts, ladder, expected);
    for (const row of verified.rows) if (!rows.has(row.ch)) rows.set(row.ch, row);
    dropped.push(...verified.dropped);
  }
  return { rows: [...rows.values()].sort((one, other) => one.ch - other.ch), dropped };
}
