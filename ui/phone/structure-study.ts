/** The study of a book's structure, as the phone has it done on this computer. */

import type { WritingJob } from '../../common/records/writing-job';
import { textFingerprint } from '../../common/text';
import { parseStructureResearch, type StructureResearch } from '../chapter/structure-research';
import type { Invoke } from '../state/request';
import { structureEntry } from '../studies/structure';
import { buildStructureResearchPrompt } from '../studies/structure-prompt';
import { requireOwnBase } from '../studies/study-entry';
import { phoneStructureResultPath } from './phone-files';
import { phoneStudyBook, selectedSources } from './study-book';
import { finishedStudy } from './study-result';

type StructureStudyJob = Extract<WritingJob, { readonly kind: 'structure-study' }>;

export interface StructureReview {
  readonly research: StructureResearch;
  /** Fingerprint of the result file as it was read. */
  readonly resultHash: number;
}

export async function composePhoneStructureStudy(
  invoke: Invoke,
  workspaceId: string,
  annotationId: string,
  job: StructureStudyJob,
): Promise<{ readonly prompt: string; readonly resultPath: string }> {
  const { entry, book } = await phoneStudyBook(invoke, workspaceId, job.bookId);
  const sources = selectedSources(book, job.from, job.to);
  const resultPath = phoneStructureResultPath(annotationId);
  const { form, genre, question } = job;
  const prompt = buildStructureResearchPrompt({
    bookTitle: entry.title,
    form,
    genre,
    question,
    sources,
    resultPath,
  });
  return { prompt, resultPath };
}

export async function reviewPhoneStructureStudy(
  invoke: Invoke,
  workspaceId: string,
  annotationId: string,
): Promise<StructureReview> {
  const { job, text } = await finishedStudy(invoke, workspaceId, annotationId, {
    kind: 'structure-study',
    path: phoneStructureResultPath(annotationId),
    foreign: '这不是当前空间的结构研究任务',
    unfinished: '研究任务尚未完成，请等助手写好后再读取',
    missing: '没有找到本次研究结果，请查看任务回复并重试',
  });
  const { entry, book } = await phoneStudyBook(invoke, workspaceId, job.bookId);
  const research = parseStructureResearch(text, selectedSources(book, job.from, job.to));
  if (research.referenceBook !== entry.title || research.form !== job.form) {
    throw new Error('研究结果的参考书或文体与任务不一致，请重新生成');
  }
  return { research, resultHash: textFingerprint(text) };
}

/** Saves the very result that the phone has shown, and no other. */
export async function savePhoneStructureStudy(
  invoke: Invoke,
  workspaceId: string,
  annotationId: string,
  baseId: string,
  resultHash: number,
): Promise<string> {
  const review = await reviewPhoneStructureStudy(invoke, workspaceId, annotationId);
  if (review.resultHash !== resultHash) throw new Error('研究结果已变化，请重新读取后确认');
  await requireOwnBase(invoke, baseId, '请选择自己的参考库');
  const entry = structureEntry(review.research);
  await invoke('knowledge:entry-create', { baseId, ...entry });
  return entry.title;
}
