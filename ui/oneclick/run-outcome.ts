/** What a finished run has really done: a step that its author skipped has left nothing. */

import { lastOf, type OneClickJob, type OneClickRun } from './run-model';

const chaptersOf = (jobs: readonly OneClickJob[], kind: OneClickJob['kind']): number[] =>
  jobs.flatMap((job) => (job.kind === kind && job.status === 'skipped' && job.ch ? [job.ch] : []));

const listed = (chapters: readonly number[]) => `第 ${chapters.join('、')} 章`;

/** The batch in one clause, and whether all of it was written and settled. */
export function batchOutcome({ batch, jobs }: Pick<OneClickRun, 'batch' | 'jobs'>) {
  const range = batch ? `第 ${batch.from}–${lastOf(batch)} 章` : '这一批';
  const unsettled = chaptersOf(jobs, 'ch-apply');
  if (unsettled.length === 0) return { text: `${range}写好并结算了`, isWhole: true };
  const missing = `${listed(unsettled)}没有结算写回，后面章节的前情会少它们`;
  return { text: `${range}做完了，但${missing}：去「章节结算」补上`, isWhole: false };
}

/** What became of the first chapter of a new book. */
export function openingOutcome({ jobs }: Pick<OneClickRun, 'jobs'>): string {
  const opening = jobs.find(({ kind, stepKey }) => kind === 'step' && stepKey === 'opening');
  if (opening?.landed === false) return '第一章的成稿在设定集里，没有写进正文';
  // One that the plan had already was skipped without a time.
  const isGivenUp = opening?.status === 'skipped' && opening.finishedAt !== undefined;
  return isGivenUp ? '第一章跳过了，还没有写' : '第一章写进了正文';
}
