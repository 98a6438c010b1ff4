/** Unsaved changes of texts, kept on this computer until they are saved or given up. */

import { isRecord } from '../../common/values';
import { readStored, writeStored } from '../state/storage';
import { textFingerprint } from './result-wait';

const keyOf = (name: string): string => `nimbra.text-draft.${name}`;

/** The text as it was left: a change counts as long as its text is still the one that it was made to. */
export function recallTextDraft(name: string, original: string): string {
  try {
    const draft: unknown = JSON.parse(readStored(keyOf(name)) ?? 'null');
    const isOurs = isRecord(draft) && draft.base === textFingerprint(original);
    return isOurs && typeof draft.text === 'string' ? draft.text : original;
  } catch {
    return original;
  }
}

export function keepTextDraft(name: string, text: string, original: string): void {
  const draft = text === original ? null : JSON.stringify({ base: textFingerprint(original), text });
  writeStored(keyOf(name), draft);
}

export const forgetTextDraft = (name: string): void => writeStored(keyOf(name), null);
