import { parseWritingJob } from '../../common/jobs/marker';
import type { WritingJob, WritingJobKind } from '../../common/records/writing-job';
import { readWritingFile } from '../book/writing-file';
import type { Invoke } from '../state/request';

interface StudyResult<Kind> {
  readonly kind: Kind;
  readonly path: string;
  /** What the author is told when the annotation holds no such job of this book. */
  readonly foreign: string;
  readonly unfinished: string;
  readonly missing: string;
}

/** A study that the assistant has finished for the phone: its job, and the result as it stands in its file. */
export async function finishedStudy<Kind extends WritingJobKind>(
  invoke: Invoke,
  workspaceId: string,
  annotationId: string,
  { kind, path, foreign, unfinished, missing }: StudyResult<Kind>,
): Promise<{ readonly job: Extract<WritingJob, { readonly kind: Kind }>; readonly text: string }> {
  const annotation = await invoke('annotation:get', { id: annotationId });
  const job = parseWritingJob(annotation.body);
  if (annotation.workspaceId !== workspaceId || job?.kind !== kind) throw new Error(foreign);
  const isDone = annotation.status === 'resolved' || annotation.agentTaskStatus === 'succeeded';
  if (!isDone) throw new Error(unfinished);
  const text = await readWritingFile(invoke, workspaceId, path);
  if (!text?.trim()) throw new Error(missing);
  return { job: job as Extract<WritingJob, { readonly kind: Kind }>, text };
}
