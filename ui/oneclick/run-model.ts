/** One engine run of a book: its jobs are worked off in order. */

import type { ModelRef } from '../../common/records/shared';

export { BATCH_DEFAULT, BATCH_SIZES, jobModelRef } from '../../common/jobs/marker';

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

export const JOB_STATUS = ['pending', 'running', 'done', 'skipped'] as const;
export type JobStatus = (typeof JOB_STATUS)[number];

export const RUN_MODES = ['oneclick', 'backfill', 'batch'] as const;
export type RunMode = (typeof RUN_MODES)[number];

export const RUN_STATES = ['running', 'paused', 'review', 'done'] as const;
export type RunState = (typeof RUN_STATES)[number];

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

export interface OneClickJob {
  /** Unique within the run. */
  readonly id: string;
  readonly kind: JobKind;
  readonly title: string;
  readonly status: JobStatus;
  /** Agent rounds begun. */
  readonly attempts: number;
  readonly stepKey?: string;
  /** The file that the agent is to write. */
  readonly resultPath?: string;
  /** The chapters of a growth batch. */
  readonly chapters?: readonly number[];
  /** The chapter of a chapter job. */
  readonly ch?: number;
  readonly applied?: AppliedItems;
  /** Names of the writing methods in the job's prompt. */
  readonly skills?: readonly string[];
  readonly startedAt?: number;
  readonly finishedAt?: number;
  /**
   * The result file's fingerprint when the latest round began, null for no file. A running job that has one had a
   * round in flight.
   */
  readonly preHash?: string | null;
  readonly note?: string;
  /** Fingerprint of the chapter text that this job has put aside; only that copy may be put back. */
  readonly backupHash?: string;
  /** The result file's fingerprint as the latest round left it; absent while nobody knows. */
  readonly leftHash?: string;
  /** The chapter before is not settled: the job waits for that, or its author has told it not to. */
  readonly previous?: 'awaited' | 'waived';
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

/** There is one for each book. Times are milliseconds. */
export interface OneClickRun {
  readonly v: typeof RUN_VERSION;
  readonly workspaceId: string;
  /** The service's plan record; empty but for a new book. */
  readonly planId: string;
  /** The book's setting collection; may be empty. */
  readonly baseId: string;
  /** The chat that the run works in; null before the first round and after it was deleted. */
  readonly chatId: string | null;
  readonly bookTitle: string;
  readonly synopsis: string;
  readonly presetId: string;
  /** What else the author asks of every step. */
  readonly extra: string;
  readonly targetChapters?: number;
  /** Stops for the author before the growth ladder is built upon. */
  readonly reviewGate: boolean;
  readonly startedAt: number;
  readonly updatedAt: number;
  readonly finishedAt?: number;
  readonly state: RunState;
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
  readonly source?: 'phone';
  /** Serves every round while it is usable. */
  readonly model?: ModelRef;
}

export const modeOf = ({ mode = 'oneclick' }: Pick<OneClickRun, 'mode'>): RunMode => mode;

type Finishable = Pick<OneClickJob, 'status'>;
type Jobs<Job> = { readonly jobs: readonly Job[] };

export const isFinished = ({ status }: Finishable): boolean => status === 'done' || status === 'skipped';

/** What the engine does next, and what every display shows as the current step. */
export const nextJob = <Job extends Finishable>({ jobs }: Jobs<Job>): Job | null =>
  jobs.find((job) => !isFinished(job)) ?? null;

export const progressOf = <Job extends Finishable>(run: Jobs<Job>) => ({
  done: run.jobs.filter(isFinished).length,
  total: run.jobs.length,
  current: nextJob(run),
});

export const isActive = <Run extends Pick<OneClickRun, 'state'>>(run: Run | null | undefined): run is Run =>
  run !== null && run !== undefined && run.state !== 'done';

/** The application ended while the agent was at work on this job. */
export const wasInFlight = (job: OneClickJob | null): boolean =>
  job?.status === 'running' && job.preHash !== undefined;

export const touch = (run: OneClickRun, now: number, patch: Partial<OneClickRun>): OneClickRun => ({
  ...run,
  ...patch,
  updatedAt: now,
});

const withJob = (run: OneClickRun, jobId: string, change: (job: OneClickJob) => OneClickJob) =>
  run.jobs.map((job) => (job.id === jobId ? change(job) : job));

export const patchJob = (
  run: OneClickRun,
  jobId: string,
  patch: Partial<OneClickJob>,
  now: number,
): OneClickRun => touch(run, now, { jobs: withJob(run, jobId, (job) => ({ ...job, ...patch })) });

/** The job as it waits for its next attempt. */
export function pendingAgain({ preHash: _, ...job }: OneClickJob): OneClickJob {
  return { ...job, status: 'pending' };
}

export const resetJob = (run: OneClickRun, jobId: string, now: number): OneClickRun =>
  touch(run, now, { jobs: withJob(run, jobId, pendingAgain) });

export const withJobSkills = (run: OneClickRun, jobId: string, names: readonly string[]): OneClickRun => ({
  ...run,
  jobs: withJob(run, jobId, ({ skills: _, ...job }) =>
    names.length > 0 ? { ...job, skills: [...names] } : job,
  ),
});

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

/** Tells whether a file has changed; texts of different lengths never share one. */
export function hashText(text: string): string {
  let hash = 2166136261;
  for (let at = 0; at < text.length; at += 1) {
    hash = Math.imul(hash ^ text.charCodeAt(at), 16777619) >>> 0;
  }
  return `${hash.toString(16)}:${text.length}`;
}

export function runChatTitle(run: Pick<OneClickRun, 'bookTitle' | 'mode' | 'batch' | 'source'>): string {
  const { bookTitle, batch, source } = run;
  const book = `《${bookTitle || '未命名'}》`;
  const title =
    modeOf(run) === 'batch' && batch
      ? `按批连写 · ${book} · 第 ${batch.from}–${lastOf(batch)} 章`
      : `一键成书 · ${book}`;
  return source === 'phone' ? `${title}（手机下发）` : title;
}

export const lastOf = ({ from, count }: BatchScope): number => from + count - 1;

/** Somebody has worked on the text that the assistant left. */
export const isEditedSince = ({ leftHash }: OneClickJob, text: string): boolean =>
  leftHash !== undefined && hashText(text) !== leftHash;
