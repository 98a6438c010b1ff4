import type { JobRunner } from './job-parts';
import { runCard, runSeed } from './planning-jobs';
import type { ShortJobKind } from './run-model';
import { runAssemble, runAudit, runRevise, runSection } from './writing-jobs';

const RUNNERS: Readonly<Record<ShortJobKind, JobRunner>> = {
  seed: runSeed,
  card: runCard,
  write: runSection,
  audit: runAudit,
  revise: runRevise,
  assemble: runAssemble,
};

export const runShortJob: JobRunner = (context, workspaceId, job) =>
  RUNNERS[job.kind](context, workspaceId, job);
