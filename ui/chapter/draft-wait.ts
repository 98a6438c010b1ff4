/** A draft or revision that was asked for: remembered, so that it is taken up whenever its chapter is opened again. */

import { fieldsOf } from '../../common/values';
import type { ChapterPlace } from '../book/scene-plan';
import { readChapterField, writeChapterField } from './stage-inputs';

export interface DraftWait {
  readonly stage: 'write' | 'revise';
  /** The chapter's file. */
  readonly path: string;
  /** The file that the assistant was told to write, when the chapter's file has been renamed since. */
  readonly told?: string;
  /** Fingerprint of what it held before. */
  readonly baseHash: number;
  readonly at: number;
  /** The prompt's first line, which names the task. */
  readonly task?: string;
  /** It began again with a mere remark of the author, and ends with that turn. */
  readonly isRemark?: true;
  /** The wait has ended. The author may still send the prompt, or send it again. */
  readonly isOver?: true;
}

export function readDraftWait(workspaceId: string, chapter: ChapterPlace): DraftWait | null {
  try {
    const stored = readChapterField(workspaceId, chapter, 'awaitingDraft');
    const { stage, path, told, baseHash, at, task, isRemark, isOver } = fieldsOf(
      JSON.parse(stored || 'null'),
    );
    if (stage !== 'write' && stage !== 'revise') return null;
    if (typeof path !== 'string' || typeof baseHash !== 'number' || typeof at !== 'number') return null;
    return {
      stage,
      path,
      baseHash,
      at,
      ...(typeof told === 'string' ? { told } : {}),
      ...(typeof task === 'string' ? { task } : {}),
      ...(isRemark === true ? { isRemark } : {}),
      ...(isOver === true ? { isOver } : {}),
    };
  } catch {
    return null;
  }
}

export const storeDraftWait = (workspaceId: string, chapter: ChapterPlace, wait: DraftWait | null): void =>
  writeChapterField(workspaceId, chapter, 'awaitingDraft', wait && JSON.stringify(wait));
