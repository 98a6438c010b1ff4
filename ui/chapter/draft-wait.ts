/** A draft or revision that was asked for: remembered, so that it is taken up whenever its chapter is opened again. */

import { fieldsOf } from '../../common/values';
import { readChapterField, writeChapterField } from './stage-inputs';

export interface DraftWait {
  readonly stage: 'write' | 'revise';
  /** The file that the assistant was told to write. */
  readonly path: string;
  /** Fingerprint of what it held before. */
  readonly baseHash: number;
  readonly at: number;
}

export function readDraftWait(workspaceId: string, chapter: number): DraftWait | null {
  try {
    const stored = readChapterField(workspaceId, chapter, 'awaitingDraft');
    const { stage, path, baseHash, at } = fieldsOf(JSON.parse(stored || 'null'));
    if (stage !== 'write' && stage !== 'revise') return null;
    if (typeof path !== 'string' || typeof baseHash !== 'number' || typeof at !== 'number') return null;
    return { stage, path, baseHash, at };
  } catch {
    return null;
  }
}

export const storeDraftWait = (workspaceId: string, chapter: number, wait: DraftWait | null): void =>
  writeChapterField(workspaceId, chapter, 'awaitingDraft', wait && JSON.stringify(wait));
