/** One engine run of a book: its jobs are worked off in order. */

import type { ModelRef } from '../../common/records/shared';
import type { RunMode } from '../../common/records/writing-job';
import { type JobRun, patchJob, type RunJob } from './job-run';

export const RUN_VERSION = 1;

export const JOB_KINDS = [
  'synopsis',
  'anchor',
  'step',
  'ladder',
  'ladder-repair',
  'ladder-kb',
  'anchor-backfill',
  'ladder-backfill',
  'growth-batch',
  'growth-apply',
  'ch-plan',
  'ch-write',
  'ch-audit',
  'ch-revise',
  'ch-reaudit',
  'ch-check',
  'ch-settle',
  'ch-apply',
  'hook-plan',
] as const;
export type JobKind = (typeof JOB_KINDS)[number];

export const PAUSE_REASONS = ['error', 'stopped', 'restart', 'user', 'gate'] as const;
export type PauseReason = (typeof PAUSE_REASONS)[number];

/** What of a settlement is written already, so that another attempt does only the rest. */
export interface AppliedItems {
  readonly newIdx: readonly number[];
  readonly opIdx: readonly number[];
  readonly canonIdx: readonly number[];
  /** The chapter's summary file is written. */
  readonly summary: boolean;
}

export interface OneClickJob extends RunJob {
  readonly kind: JobKind;
  readonly title: string;
  readonly stepKey?: string;
  /** The file that the agent is to write. */
  readonly resultPath?: string;
  /** The chapters of a growth batch. */
  readonly chapters?: readonly number[];
  /** The chapter of a chapter job. */
  readonly ch?: number;
  /** Where the chapter's things are kept while another one has its number, too. */
  readonly place?: string;
  readonly applied?: AppliedItems;
  /** Fingerprint of the chapter text that this job has put aside; only that copy may be put back. */
  readonly backupHash?: string;
  /** The chapter before is not settled: the job waits for that, or its author has told it not to. */
  readonly previous?: 'awaited' | 'waived';
  /** The first chapter is written, and could not be put into the manuscript. */
  readonly landed?: false;
}

export interface BackfillTarget {
  readonly ch: number;
  readonly bodyPath: string;
  readonly summaryPath: string;
}

export interface BackfillScope {
  readonly targets: readonly BackfillTarget[];
  /** Chapters that the author left out at the review. */
  readonly skip: readonly number[];
  /** How many of the latest settled chapters were asked for. */
  readonly tail: number;
}

export interface BatchScope {
  readonly from: number;
  readonly count: number;
  /** The chapter before the batch that is settled first. */
  readonly settleFirst?: number;
}

/** There is one for each book. */
export interface OneClickRun extends JobRun {
  readonly v: typeof RUN_VERSION;
  /** The service's plan record; empty but for a new book. */
  readonly planId: string;
  /** The book's setting collection; may be empty. */
  readonly baseId: string;
  readonly bookTitle: string;
  readonly synopsis: string;
  readonly presetId: string;
  /** What else the author asks of every step. */
  readonly extra: string;
  readonly targetChapters?: number;
  /** Stops for the author before the growth ladder is built upon. */
  readonly reviewGate: boolean;
  readonly startedAt: number;
  readonly pause?: { readonly reason: PauseReason; readonly message: string };
  readonly jobs: readonly OneClickJob[];
  /** The author has confirmed the anchor card and the growth ladder. */
  readonly reviewed: boolean;
  /** What the author wants changed of the growth ladder. */
  readonly ladderNote: string;
  /** Repairs of the ladder that the engine has begun by itself. */
  readonly repairs: number;
  /** Absent for a new book. */
  readonly mode?: RunMode;
  readonly backfill?: BackfillScope;
  readonly batch?: BatchScope;
  /** Serves every round while it is usable. */
  readonly model?: ModelRef;
  /** The last moves of chapters that its jobs have followed. */
  readonly movesId?: number;
}

export const modeOf = ({ mode = 'oneclick' }: Pick<OneClickRun, 'mode'>): RunMode => mode;

/** The job as it waits for its next attempt. */
export function pendingAgain({ preHash: _, ...job }: OneClickJob): OneClickJob {
  return { ...job, status: 'pending' };
}

/** A growth batch that has chosen its chapters. */
export const patchJobWithChapters = (
  run: OneClickRun,
  jobId: string,
  chapters: readonly number[],
  resultPath: string,
  now: number,
): OneClickRun => {
  const title = `成长记录（第 ${chapters[0]}–${chapters.at(-1)} 章）`;
  return patchJob(run, jobId, { chapters, resultPath, title }, now);
};

/** What a run is called on this computer, after what it brings the author. */
export const RUN_NAME: Readonly<Record<RunMode, string>> = {
  oneclick: '一键成书',
  backfill: '补成长阶梯',
  batch: '按批连写',
};

export function runChatTitle(run: Pick<OneClickRun, 'bookTitle' | 'mode' | 'batch' | 'source'>): string {
  const { bookTitle, batch, source } = run;
  const book = `《${bookTitle || '未命名'}》`;
  const mode = modeOf(run);
  const chapters = mode === 'batch' && batch ? ` · 第 ${batch.from}–${lastOf(batch)} 章` : '';
  const title = `${RUN_NAME[mode]} · ${book}${chapters}`;
  return source === 'phone' ? `${title}（手机下发）` : title;
}

export const lastOf = ({ from, count }: BatchScope): number => from + count - 1;
