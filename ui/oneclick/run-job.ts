import { runAnchorBackfill, runGrowthApply, runGrowthBatch } from './backfill-jobs';
import { runBatchJob } from './chapter-jobs';
import { runHookPlan } from './hook-plan-job';
import { runLadder, runLadderKb } from './ladder-jobs';
import { runAnchor, runStep, runSynopsis } from './planning-jobs';
import type { RunContext } from './run-context';
import type { JobOutcome } from './run-driver';
import type { OneClickJob } from './run-model';

/** Does one job with whatever its kind takes. */
export function runJob(context: RunContext, workspaceId: string, job: OneClickJob): Promise<JobOutcome> {
  switch (job.kind) {
    case 'synopsis':
      return runSynopsis(context, workspaceId, job);
    case 'anchor':
      return runAnchor(context, workspaceId, job);
    case 'anchor-backfill':
      return runAnchorBackfill(context, workspaceId, job);
    case 'step':
      return runStep(context, workspaceId, job);
    case 'ladder':
    case 'ladder-backfill':
      return runLadder(context, workspaceId, job, false);
    case 'ladder-repair':
      return runLadder(context, workspaceId, job, true);
    case 'ladder-kb':
      return runLadderKb(context, workspaceId, job);
    case 'growth-batch':
      return runGrowthBatch(context, workspaceId, job);
    case 'growth-apply':
      return runGrowthApply(context, workspaceId, job);
    case 'hook-plan':
      return runHookPlan(context, workspaceId, job);
    case 'ch-plan':
    case 'ch-write':
    case 'ch-audit':
    case 'ch-reaudit':
    case 'ch-revise':
    case 'ch-check':
    case 'ch-settle':
    case 'ch-apply':
      return runBatchJob(context, workspaceId, job);
  }
}
