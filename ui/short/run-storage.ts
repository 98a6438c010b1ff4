/** Keeps each story's run in the window's storage, so that it outlives the application. */

import type { ModelRef } from '../../common/records/shared';
import { fieldsOf, isRecord, listOf, textOf } from '../book/values';
import {
  JOB_KINDS,
  JOB_STATES,
  MOST_KNOWLEDGE_ENTRIES,
  MOST_TAGS,
  nextJob,
  PAUSE_REASONS,
  SHORT_DEFAULT_TARGET_WORDS,
  SHORT_RUN_VERSION,
  type ShortJob,
  type ShortRun,
  STATES,
  shortSectionCount,
  touch,
  wasInFlight,
} from './run-model';

export const SHORT_RUN_KEY_PREFIX = 'nimbra.short.v1:';
export const shortRunKey = (workspaceId: string): string => SHORT_RUN_KEY_PREFIX + workspaceId;

const MOST_SKILLS = 4;

const isNumber = (value: unknown): value is number => typeof value === 'number' && Number.isFinite(value);
const isText = (value: unknown): value is string => typeof value === 'string';
const isFilled = (value: unknown): value is string => isText(value) && value !== '';
const oneOf = <Word extends string>(words: readonly Word[], value: unknown): Word | undefined =>
  words.find((word) => word === value);
const filledTexts = (value: unknown, most: number) => listOf(value).filter(isFilled).slice(0, most);

/** The field with its value, when that is sound; else nothing. */
const kept = <Name extends string, Value>(
  name: Name,
  value: unknown,
  is: (value: unknown) => value is Value,
): { [Field in Name]?: Value } => (is(value) ? { [name]: value } : {}) as { [Field in Name]?: Value };

function jobOf(value: unknown): ShortJob[] {
  const raw = fieldsOf(value);
  const kind = oneOf(JOB_KINDS, raw.kind);
  const status = oneOf(JOB_STATES, raw.status);
  if (!isText(raw.id) || !kind || !status) return [];
  const isSection = (section: unknown): section is number => Number.isInteger(section) && Number(section) > 0;
  const isHash = (hash: unknown): hash is string | null => hash === null || isText(hash);
  return [
    {
      id: raw.id,
      kind,
      title: textOf(raw.title) || raw.id,
      status,
      attempts: isNumber(raw.attempts) ? raw.attempts : 0,
      ...kept('section', raw.section, isSection),
      ...kept('resultPath', raw.resultPath, isText),
      ...kept('startedAt', raw.startedAt, isNumber),
      ...kept('finishedAt', raw.finishedAt, isNumber),
      ...kept('preHash', raw.preHash, isHash),
      ...kept('note', raw.note, isText),
      ...kept('retryNote', raw.retryNote, isText),
      ...kept('authorNote', raw.authorNote, isText),
      ...(Array.isArray(raw.skills) ? { skills: filledTexts(raw.skills, MOST_SKILLS) } : {}),
    },
  ];
}

function modelOf(value: unknown): ModelRef | null {
  const { providerId, modelId } = fieldsOf(value);
  return isFilled(providerId) && isFilled(modelId) ? { providerId, modelId } : null;
}

const atLeast = (least: number, value: unknown, otherwise: number) =>
  Math.max(least, isNumber(value) ? Math.round(value) : otherwise);

function knowledgeOf(value: unknown): ShortRun['knowledge'] {
  const { off, entryIds } = fieldsOf(value);
  if (!Array.isArray(entryIds)) return { off: off === true };
  const ids = [...new Set(entryIds.filter(isFilled))].slice(0, MOST_KNOWLEDGE_ENTRIES);
  return { off: off === true, entryIds: ids };
}

/** Never fails: what is no run, or has no job left, is none. */
export function sanitizeRun(value: unknown): ShortRun | null {
  if (!isRecord(value) || value.v !== SHORT_RUN_VERSION || !Array.isArray(value.jobs)) return null;
  const { workspaceId, folder } = value;
  if (!isFilled(workspaceId) || !isFilled(folder)) return null;
  const jobs = value.jobs.flatMap(jobOf);
  if (jobs.length === 0) return null;
  const { reason, message } = fieldsOf(value.pause);
  const pauseReason = oneOf(PAUSE_REASONS, reason);
  const [writeModel, auditModel] = [modelOf(value.writeModel), modelOf(value.auditModel)];
  return {
    v: SHORT_RUN_VERSION,
    workspaceId,
    chatId: isText(value.chatId) ? value.chatId : null,
    ...kept('cloudModel', value.cloudModel, isFilled),
    ...(writeModel && { writeModel }),
    ...kept('cloudRunId', value.cloudRunId, isFilled),
    title: textOf(value.title),
    idea: textOf(value.idea),
    extra: textOf(value.extra),
    targetWords: atLeast(500, value.targetWords, SHORT_DEFAULT_TARGET_WORDS),
    sectionCount: atLeast(1, value.sectionCount, shortSectionCount(SHORT_DEFAULT_TARGET_WORDS)),
    folder,
    channelId: textOf(value.channelId),
    genreId: textOf(value.genreId),
    tagIds: filledTexts(value.tagIds, MOST_TAGS),
    channelName: textOf(value.channelName),
    genreName: textOf(value.genreName),
    genreHint: textOf(value.genreHint),
    tagNames: filledTexts(value.tagNames, MOST_TAGS),
    taxonomyVersion: textOf(value.taxonomyVersion),
    startedAt: isNumber(value.startedAt) ? value.startedAt : 0,
    updatedAt: isNumber(value.updatedAt) ? value.updatedAt : 0,
    ...kept('finishedAt', value.finishedAt, isNumber),
    // Of a state that is not known, nothing goes on by itself.
    state: oneOf(STATES, value.state) ?? 'paused',
    ...(pauseReason && { pause: { reason: pauseReason, message: textOf(message) } }),
    reviewGate: value.reviewGate !== false,
    reviewed: value.reviewed === true,
    seedReviewed: value.seedReviewed === true,
    reviewNote: textOf(value.reviewNote),
    knowledge: knowledgeOf(value.knowledge),
    ...(auditModel && { auditModel }),
    ...kept('auditModelLabel', value.auditModelLabel, isFilled),
    repairUsed: listOf(value.repairUsed).filter(isText),
    jobs,
  };
}

export type RunStorage = Pick<Storage, 'length' | 'key' | 'getItem' | 'setItem' | 'removeItem'>;

export function loadRun(storage: RunStorage, workspaceId: string): ShortRun | null {
  try {
    return sanitizeRun(JSON.parse(storage.getItem(shortRunKey(workspaceId)) ?? 'null'));
  } catch {
    return null;
  }
}

/** A storage that refuses loses only what a restart would need. */
export function saveRun(storage: RunStorage, run: ShortRun): void {
  try {
    storage.setItem(shortRunKey(run.workspaceId), JSON.stringify(run));
  } catch {
    // The run goes on from what the window holds.
  }
}

export function clearRun(storage: RunStorage, workspaceId: string): void {
  try {
    storage.removeItem(shortRunKey(workspaceId));
  } catch {
    // It is gone from the window all the same.
  }
}

export function loadAllRuns(storage: RunStorage): ShortRun[] {
  const runs: ShortRun[] = [];
  try {
    for (let at = 0; at < storage.length; at += 1) {
      const key = storage.key(at);
      if (!key?.startsWith(SHORT_RUN_KEY_PREFIX)) continue;
      const run = loadRun(storage, key.slice(SHORT_RUN_KEY_PREFIX.length));
      if (run) runs.push(run);
    }
  } catch {
    // What was read so far counts.
  }
  return runs;
}

const CLOUD_RUN_KEPT = '应用重新打开过，点「继续」会接回已有的云端写作。';
const TURN_UNKNOWN =
  '应用重新打开过，上一步是否完成无法确认。请先核对已有文件；点「继续」会采用已变化的产物，点「重新执行这一步」会再次调用助手。';
const MAY_BE_UNFINISHED = '应用重新打开过，上一轮可能没有做完。点「继续」会接着做。';

/** A run that was at work when the application ended waits for its author. */
export function pauseRestored(run: ShortRun, now: number): ShortRun {
  if (run.state !== 'running') return run;
  const unknown = wasInFlight(nextJob(run)) ? TURN_UNKNOWN : MAY_BE_UNFINISHED;
  const message = run.cloudRunId ? CLOUD_RUN_KEPT : unknown;
  return touch(run, now, { state: 'paused', pause: { reason: 'restart', message } });
}
