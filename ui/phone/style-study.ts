/** The study of a book's style, as the phone has it done on this computer. Each step is tied to the same sample. */

import { parseWritingJob } from '../../common/jobs/marker';
import type { WritingJob } from '../../common/records/writing-job';
import { textFingerprint } from '../../common/text';
import { fieldsOf } from '../../common/values';
import { parseAgentResultJson } from '../book/result-wait';
import { readWritingFile } from '../book/writing-file';
import type { Invoke } from '../state/request';
import type { StyleOutputCheck } from '../studies/copy-check';
import { requireOwnBase } from '../studies/study-entry';
import {
  buildStyleDistillPrompt,
  checkStyle,
  pickSample,
  type StyleDistillResult,
  type StyleSamplePart,
  sourceTag,
  styleEntry,
} from '../studies/style';
import { protocolOf, type StyleProtocol } from '../studies/style-protocols';
import { phoneShelfPath, phoneStyleResultPath } from './phone-files';
import { phoneStudyBook } from './study-book';
import { finishedStudy } from './study-result';

type StyleStudyJob = Extract<WritingJob, { readonly kind: 'style-study' }>;
/**
 * These four fields tie a request to one book, one protocol and one exact sample. A whole job has
 * them too, so composing and reviewing pass the job itself where this type is asked for.
 */
export type StyleStudyInput = Pick<StyleStudyJob, 'bookId' | 'protocol' | 'count' | 'sampleHash'>;

/** A sample as the phone sees it: without its texts. */
export interface StyleSampleSummary {
  readonly bookId: string;
  readonly bookTitle: string;
  readonly count: number;
  /**
   * Taken over all that the picked parts hold, not only the label and length listed below. The
   * phone sends it back with each later step.
   */
  readonly sampleHash: number;
  readonly parts: readonly Pick<StyleSamplePart, 'label' | 'chars'>[];
}

export interface StyleReview {
  readonly bookTitle: string;
  readonly source: string;
  readonly protocol: StyleProtocol['id'];
  readonly count: number;
  readonly sampleHash: number;
  readonly result: StyleDistillResult;
  readonly check: StyleOutputCheck;
  /** Fingerprint of the result's text as it was read. */
  readonly resultHash: number;
}

/** The same unchanged book and count always give the same hash: the phone's steps are tied to it. */
async function styleSample(
  invoke: Invoke,
  workspaceId: string,
  bookId: string,
  count: number,
  leastChars?: number,
) {
  const { entry, book } = await phoneStudyBook(invoke, workspaceId, bookId);
  // With leastChars left undefined, pickSample uses its own rule for short sections; sameSample
  // passes 0 to get the older choice.
  const picked = pickSample(book, count, leastChars);
  // Refused before a hash exists, so no caller has to deal with an empty sample.
  if (picked.length === 0) throw new Error('参考书没有可供抽样的正文。');
  // The hash is taken of the JSON string, so the order of the parts and the names and order of
  // their fields count as much as the words. A change to the shape that pickSample returns would
  // make running studies fail with the refusal in sameSample.
  return { entry, picked, sampleHash: textFingerprint(JSON.stringify(picked)) };
}

export async function inspectPhoneStyleSample(
  invoke: Invoke,
  workspaceId: string,
  bookId: string,
  count: number,
): Promise<StyleSampleSummary> {
  const { entry, picked, sampleHash } = await styleSample(invoke, workspaceId, bookId, count);
  // Only label and length go into the answer; the other fields of a part stay on this computer.
  const parts = picked.map(({ label, chars }) => ({ label, chars }));
  return { bookId, bookTitle: entry.title, count, sampleHash, parts };
}

/** The sample once more; it has to be what the author saw. */
async function sameSample(invoke: Invoke, workspaceId: string, input: StyleStudyInput, refusal: string) {
  const { bookId, count, sampleHash } = input;
  const sample = await styleSample(invoke, workspaceId, bookId, count);
  if (sample.sampleHash === sampleHash) return sample;
  // The study may have begun with an earlier version, which took the shortest sections, too.
  const older = await styleSample(invoke, workspaceId, bookId, count, 0);
  // Both ways of sampling have now missed the hash, so the book or the selection differs. Each
  // caller passes its own wording, as the author must do different things at each step.
  if (older.sampleHash !== sampleHash) throw new Error(refusal);
  // The parts that matched are returned, not the current selection. The prompt and the check of
  // the result must both work on the sections that the hash stands for.
  return older;
}

export async function preparePhoneStylePrompt(
  invoke: Invoke,
  workspaceId: string,
  input: StyleStudyInput,
): Promise<string> {
  const refusal = '参考书或抽样内容已变化，请重新抽样。';
  const { entry, picked } = await sameSample(invoke, workspaceId, input, refusal);
  return buildStyleDistillPrompt(entry.title, protocolOf(input.protocol).body, picked);
}

/** The prompt that the author edited and confirmed on the phone, letter for letter. */
async function confirmedPrompt(
  invoke: Invoke,
  workspaceId: string,
  job: StyleStudyJob,
  { shelfId, hash }: NonNullable<StyleStudyJob['promptRef']>,
): Promise<string> {
  const shelf = await invoke('annotation:get', { id: shelfId });
  // The shelf must belong to this workspace, and its body must still parse as a shelf job. A body
  // that gives no job fails the same comparison through the optional chaining.
  if (shelf.workspaceId !== workspaceId || parseWritingJob(shelf.body)?.kind !== 'reference-shelf') {
    throw new Error('参考书架连接已变化，请重新确认提示词。');
  }
  const snapshot = await readWritingFile(invoke, workspaceId, phoneShelfPath(shelfId));
  // A missing or blank file is parsed as an empty object, so that JSON.parse does not fail on it.
  // Text that is not JSON still throws here.
  const prepared = fieldsOf(fieldsOf(JSON.parse(snapshot?.trim() || '{}')).stylePrompt);
  // All four fields must be strictly equal to the job's, so a count stored as text would not match
  // the number.
  const isSame = (['bookId', 'protocol', 'count', 'sampleHash'] as const).every(
    (field) => prepared[field] === job[field],
  );
  // This compares only the recorded hash with the job's. Whether the file still holds those words
  // is tested below.
  if (!isSame || prepared.confirmedHash !== hash) throw new Error('提示词或抽样已变化，请重新确认。');
  const { path } = prepared;
  const text = typeof path === 'string' ? await readWritingFile(invoke, workspaceId, path) : null;
  // The file itself is hashed, so an edit made after the confirmation is refused even though the
  // record still agrees. Trimming serves only to spot a blank text; the hash and the returned
  // prompt keep every space.
  if (!text?.trim() || textFingerprint(text) !== hash) {
    throw new Error('提示词已变化，请重新保存并确认。');
  }
  return text;
}

export async function composePhoneStyleStudy(
  invoke: Invoke,
  workspaceId: string,
  annotationId: string,
  job: StyleStudyJob,
): Promise<{ readonly prompt: string; readonly resultPath: string }> {
  // Built even when a confirmed prompt will replace it, because this call also proves that the
  // sample is unchanged and throws if it is not. Skipping it for edited prompts would drop that
  // test.
  const built = await preparePhoneStylePrompt(invoke, workspaceId, job);
  const text = job.promptRef ? await confirmedPrompt(invoke, workspaceId, job, job.promptRef) : built;
  // The path depends on the annotation alone, and reviewPhoneStyleStudy derives it in the same
  // way. Both must stay alike, or the finished result is not found.
  const resultPath = phoneStyleResultPath(annotationId);
  // Added here in every case, so that an edited prompt cannot move the result.
  const prompt = [
    text,
    '',
    '## 再补一件事',
    `请把上面那份 JSON 原样写入当前工作区的文件：\`${resultPath}\`。`,
    '只写这一个文件，不要改动正文或写入解释文字。写完回复「已写入」。',
  ].join('\n');
  return { prompt, resultPath };
}

export async function reviewPhoneStyleText(
  invoke: Invoke,
  workspaceId: string,
  input: StyleStudyInput,
  raw: string,
): Promise<StyleReview> {
  // Parsed first, so an unreadable answer fails before the book is read again.
  const result = parseAgentResultJson(raw);
  const refusal = '参考书或抽样内容已变化，请重新抽样后核对。';
  const { entry, picked } = await sameSample(invoke, workspaceId, input, refusal);
  const { protocol, count, sampleHash } = input;
  return {
    bookTitle: entry.title,
    source: sourceTag(entry),
    protocol,
    count,
    sampleHash,
    result,
    check: checkStyle(result, picked),
    resultHash: textFingerprint(raw),
  };
}

export async function reviewPhoneStyleStudy(
  invoke: Invoke,
  workspaceId: string,
  annotationId: string,
): Promise<StyleReview> {
  const { job, text } = await finishedStudy(invoke, workspaceId, annotationId, {
    kind: 'style-study',
    path: phoneStyleResultPath(annotationId),
    foreign: '这不是当前空间的文风蒸馏任务。',
    unfinished: '文风蒸馏尚未完成，请稍后读取。',
    missing: '没有找到文风蒸馏结果，请查看任务记录后重试。',
  });
  return reviewPhoneStyleText(invoke, workspaceId, job, text);
}

/** Saves the very result that the phone has shown, and no other. */
export async function saveReviewedPhoneStyle(
  invoke: Invoke,
  baseId: string,
  resultHash: number,
  review: StyleReview,
): Promise<string> {
  // The hash covers the raw text, so even a changed space between showing and saving is refused.
  // It stands first, before anything is asked or written.
  if (review.resultHash !== resultHash) throw new Error('文风结果已变化，请重新读取后确认。');
  await requireOwnBase(invoke, baseId, '请选择自己的参考库。');
  const { items } = await invoke('knowledge:entries', { baseId });
  const { bookTitle: book, source, protocol, result, check } = review;
  // The entry holds the parsed result, formatted anew with an indent of two, and not the raw text
  // that was hashed. The entries already in the base are handed over along with it.
  const entry = styleEntry(
    { book, source, protocol, content: JSON.stringify(result, null, 2), check },
    items,
  );
  await invoke('knowledge:entry-create', { baseId, ...entry });
  return entry.title;
}

export async function savePhoneStyleStudy(
  invoke: Invoke,
  workspaceId: string,
  annotationId: string,
  baseId: string,
  resultHash: number,
): Promise<string> {
  // Everything is read and checked afresh, so the phone need only send back the hash it was shown.
  // A book that has changed since then stops the save as well.
  const review = await reviewPhoneStyleStudy(invoke, workspaceId, annotationId);
  return saveReviewedPhoneStyle(invoke, baseId, resultHash, review);
}
