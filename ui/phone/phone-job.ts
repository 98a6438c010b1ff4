/** What all jobs of the phone have in common. */

import type { JobContext, WritingJob, WritingJobKind } from '../../common/records/writing-job';
import { textFingerprint } from '../../common/text';
import { type Fields, isRecord } from '../../common/values';
import { readWritingFile } from '../book/writing-file';
import { replaceFile } from '../chapter/chapter-files';
import type { Arg, Invoke } from '../state/request';

export type Job<Kind extends WritingJobKind> = Extract<WritingJob, { readonly kind: Kind }>;
export type Replies = JobContext['replies'];
/** How a job ends for the core. */
export type Finish = Omit<Arg<'writing-job:finish'>, 'taskId'>;

/** The desktop's reply on the phone's annotation. */
export interface PhoneAnswer {
  readonly replyBody: string;
  /** "waiting_user" keeps the conversation open. */
  readonly annotationStatus: 'resolved' | 'waiting_user';
  readonly wroteFiles?: boolean;
}

export const closed = (replyBody: string): PhoneAnswer => ({ annotationStatus: 'resolved', replyBody });
export const waiting = (replyBody: string): PhoneAnswer => ({ annotationStatus: 'waiting_user', replyBody });
/** The same answer, for a job that has written into the book's folder. */
export const written = (answer: PhoneAnswer): PhoneAnswer => ({ ...answer, wroteFiles: true });

/** The command after a workbench's label; `refusal`: what the author is told after any other reply. */
export function commandOf(text: string, label: string, refusal: string): Fields {
  if (!text.startsWith(label)) throw new Error(refusal);
  let command: unknown;
  try {
    command = JSON.parse(text.slice(label.length));
  } catch (error) {
    throw new Error(`手机发来的操作读不懂：${(error as Error).message}`);
  }
  if (!isRecord(command)) throw new Error('手机发来的操作读不懂，请刷新后重试');
  return command;
}

/** A value that a command must have; fails with `refusal` without it. */
export function need<Value>(value: Value | null | undefined, refusal: string): Value {
  if (value === null || value === undefined) throw new Error(refusal);
  return value;
}

/** Fails when the author has changed the text at the computer since the phone showed it: the change would be lost. */
export function ensureSeen(stored: unknown, shown: unknown, sent: unknown): void {
  const now = JSON.stringify(stored);
  // The same words may arrive twice.
  const isKnown = [shown, sent].some((value) => JSON.stringify(value) === now);
  if (!isKnown) throw new Error('这项内容已在电脑上修改，请刷新后重试');
}

/** Writes a file that the phone reads. */
export const writeJson = (invoke: Invoke, workspaceId: string, path: string, value: object): Promise<void> =>
  replaceFile(invoke, workspaceId, path, JSON.stringify(value, null, 2));

/** Keeps a pasted result; answers its fingerprint as the file holds it, which may have line ends of its own. */
export async function keepPasted(
  invoke: Invoke,
  workspaceId: string,
  path: string,
  text: string,
): Promise<number> {
  await replaceFile(invoke, workspaceId, path, text);
  return textFingerprint((await readWritingFile(invoke, workspaceId, path)) ?? text);
}

/** A file that the desktop keeps of a conversation with the phone; null when there is none yet. */
export async function readJson<State extends object>(
  invoke: Invoke,
  workspaceId: string,
  path: string,
): Promise<State | null> {
  const text = await readWritingFile(invoke, workspaceId, path);
  if (!text?.trim()) return null;
  let state: unknown;
  try {
    state = JSON.parse(text);
  } catch {
    state = null;
  }
  if (!isRecord(state)) throw new Error(`「${path}」的内容已损坏，请重新发起`);
  return state as State;
}

/** The distinct indices in a list, each below `count`; null for anything else. */
export function indicesIn(value: unknown, count: number): number[] | null {
  const isIndex = (item: unknown) =>
    Number.isInteger(item) && (item as number) >= 0 && (item as number) < count;
  return Array.isArray(value) && value.every(isIndex) ? [...new Set<number>(value)] : null;
}
