/** The study of a character, as the phone has it done on this computer. Each step is tied to the same evidence. */

import type { WritingJob } from '../../common/records/writing-job';
import { textFingerprint } from '../../common/text';
import { parseAgentResultJson } from '../book/result-wait';
import type { Invoke } from '../state/request';
import type { StyleOutputCheck } from '../studies/copy-check';
import { buildEvidencePack, type EvidencePack, renderEvidence, suggestCharacters } from '../studies/evidence';
import type { NameCandidate } from '../studies/names';
import { checkPersona, type PersonaStudyResult, personaEntry, personaMissingKeys } from '../studies/persona';
import { buildPersonaPrompt } from '../studies/persona-prompt';
import { requireOwnBase } from '../studies/study-entry';
import { phonePersonaResultPath } from './phone-files';
import { phoneStudyBook } from './study-book';
import { finishedStudy } from './study-result';

type PersonaStudyJob = Extract<WritingJob, { readonly kind: 'persona-study' }>;

export interface PhonePersonaEvidence {
  readonly bookId: string;
  readonly bookTitle: string;
  readonly pack: EvidencePack;
  readonly budget: number;
  readonly evidenceHash: number;
}

export interface PhonePersonaReview {
  readonly bookTitle: string;
  readonly name: string;
  readonly result: PersonaStudyResult;
  readonly check: StyleOutputCheck;
  readonly missing: readonly string[];
  /** Fingerprint of the result file as it was read. */
  readonly resultHash: number;
}

export async function suggestPhonePersonas(
  invoke: Invoke,
  workspaceId: string,
  bookId: string,
): Promise<NameCandidate[]> {
  const { book } = await phoneStudyBook(invoke, workspaceId, bookId);
  return suggestCharacters(book.sections, 12);
}

export async function phonePersonaEvidence(
  invoke: Invoke,
  workspaceId: string,
  bookId: string,
  name: string,
  aliases: readonly string[],
  budget: number,
): Promise<PhonePersonaEvidence> {
  const { entry, book } = await phoneStudyBook(invoke, workspaceId, bookId);
  const pack = buildEvidencePack(book.sections, name, aliases, budget);
  if (pack.mentions === 0) throw new Error(`没有找到「${name}」，请检查角色名或添加别称。`);
  const evidenceHash = textFingerprint(renderEvidence(pack));
  return { bookId, bookTitle: entry.title, pack, budget, evidenceHash };
}

/** The evidence of a job once more; it has to be what the author saw. */
async function sameEvidence(
  invoke: Invoke,
  workspaceId: string,
  { bookId, name, aliases, budget, evidenceHash }: PersonaStudyJob,
  refusal: string,
): Promise<PhonePersonaEvidence> {
  const evidence = await phonePersonaEvidence(invoke, workspaceId, bookId, name, aliases, budget);
  if (evidence.evidenceHash !== evidenceHash) throw new Error(refusal);
  return evidence;
}

export async function composePhonePersonaStudy(
  invoke: Invoke,
  workspaceId: string,
  annotationId: string,
  job: PersonaStudyJob,
): Promise<{ readonly prompt: string; readonly resultPath: string }> {
  const refusal = '参考书或取证内容已变化，请重新取证后再提交。';
  const { bookTitle, pack } = await sameEvidence(invoke, workspaceId, job, refusal);
  const resultPath = phonePersonaResultPath(annotationId);
  const evidence = renderEvidence(pack);
  return {
    prompt: buildPersonaPrompt({ bookLabel: bookTitle, name: job.name, evidence, resultPath }),
    resultPath,
  };
}

export async function reviewPhonePersonaStudy(
  invoke: Invoke,
  workspaceId: string,
  annotationId: string,
): Promise<PhonePersonaReview> {
  const { job, text } = await finishedStudy(invoke, workspaceId, annotationId, {
    kind: 'persona-study',
    path: phonePersonaResultPath(annotationId),
    foreign: '这不是当前空间的角色研究任务',
    unfinished: '角色研究尚未完成，请稍后读取。',
    missing: '没有找到角色研究结果，请查看任务记录后重试。',
  });
  const result = parseAgentResultJson(text);
  const refusal = '参考书或取证内容已变化，请重新研究后核对。';
  const { bookTitle, pack } = await sameEvidence(invoke, workspaceId, job, refusal);
  return {
    bookTitle,
    name: job.name,
    result,
    check: checkPersona(result, pack),
    missing: personaMissingKeys(result),
    resultHash: textFingerprint(text),
  };
}

/** Saves the very result that the phone has shown, and no other. */
export async function savePhonePersonaStudy(
  invoke: Invoke,
  workspaceId: string,
  annotationId: string,
  baseId: string,
  resultHash: number,
): Promise<string> {
  const review = await reviewPhonePersonaStudy(invoke, workspaceId, annotationId);
  if (review.resultHash !== resultHash) throw new Error('研究结果已变化，请重新读取后确认。');
  await requireOwnBase(invoke, baseId, '请选择自己的参考库。');
  const { items } = await invoke('knowledge:entries', { baseId });
  const { bookTitle: book, name: role, result, check } = review;
  const content = JSON.stringify(result, null, 2);
  const entry = personaEntry({ book, role, result, content, check }, items);
  await invoke('knowledge:entry-create', { baseId, ...entry });
  return entry.title;
}
