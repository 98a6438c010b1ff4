/** What the writing console makes of a run. */

import { JOB_LABEL } from '../../common/jobs/marker';
import { pad2 } from '../../common/text';
import { isFinished, nextJob, progressOf } from '../oneclick/job-run';
import { modeOf, type OneClickRun } from '../oneclick/run-model';

/** Jobs that write into a chapter's file. */
export const LIVE_KINDS: readonly string[] = ['ch-write', 'ch-revise'];

export interface ConsoleStatus {
  readonly modeLabel: string;
  readonly tone: 'run' | 'pause' | 'review' | 'done';
  readonly stateLabel: string;
  readonly current: {
    readonly title: string;
    readonly kind: string;
    readonly ch: number | null;
    readonly elapsedMs: number;
  } | null;
  readonly done: number;
  readonly total: number;
  /** Where a run over several chapters is. */
  readonly chapter: { readonly index: number; readonly total: number; readonly ch: number } | null;
  readonly totalElapsedMs: number;
}

const TONE = { running: 'run', paused: 'pause', review: 'review', done: 'done' } as const;

function stateLabel({ state, pause }: OneClickRun): string {
  if (state === 'running') return '进行中';
  if (state === 'review') return '等你确认成长阶梯';
  if (state === 'done') return '已完成';
  if (pause?.reason === 'gate') return `等你看一下：${pause.message}`;
  return pause?.message ? `已暂停：${pause.message}` : '已暂停';
}

export function batchChapters({ batch, jobs }: OneClickRun): number[] {
  if (batch) return Array.from({ length: batch.count }, (_, index) => batch.from + index);
  return [...new Set(jobs.flatMap(({ ch }) => ch ?? []))].sort((a, b) => a - b);
}

export function consoleStatus(run: OneClickRun, now: number): ConsoleStatus {
  const { state, jobs, startedAt, finishedAt } = run;
  const next = state === 'done' ? null : nextJob(run);
  const lastChapter = jobs.findLast((job) => isFinished(job) && job.ch !== undefined)?.ch;
  const ch = next?.ch ?? lastChapter;
  const chapters = modeOf(run) === 'batch' ? batchChapters(run) : [];
  const place = ch === undefined ? -1 : chapters.indexOf(ch);
  const since = (start: number, end = now) => Math.max(0, end - start);
  return {
    modeLabel: JOB_LABEL[modeOf(run)],
    tone: TONE[state],
    stateLabel: stateLabel(run),
    current: next
      ? {
          title: next.title,
          kind: next.kind,
          ch: next.ch ?? null,
          elapsedMs: next.status === 'running' && next.startedAt ? since(next.startedAt) : 0,
        }
      : null,
    done: progressOf(run).done,
    total: jobs.length,
    chapter: place < 0 ? null : { index: place + 1, total: chapters.length, ch: chapters[place]! },
    totalElapsedMs: since(startedAt, finishedAt),
  };
}

/** How long a text was at a moment. */
export interface Sample {
  readonly at: number;
  readonly words: number;
}

/** How many words came in the last while; null until it was measured twice. */
export function wordsDelta(samples: readonly Sample[], now: number, span = 60_000): number | null {
  const recent = samples.filter(({ at }) => now - at <= span);
  return recent.length < 2 ? null : recent.at(-1)!.words - recent[0]!.words;
}

/** "0:59", "1:02:05" */
export function fmtClock(ms: number): string {
  const seconds = Math.max(0, Math.floor(ms / 1000));
  const [hours, minutes] = [Math.floor(seconds / 3600), Math.floor(seconds / 60) % 60];
  return [...(hours > 0 ? [hours, pad2(minutes)] : [minutes]), pad2(seconds % 60)].join(':');
}
