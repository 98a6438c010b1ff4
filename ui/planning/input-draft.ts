/** What was typed for a plan, kept on this computer until it is saved or given up. */

import { isRecord } from '../../common/values';
import { textFingerprint } from '../shell/result-wait';
import { readStored, writeStored } from '../shell/storage';

export interface PlanInputDraft {
  /** The plan's step for which it was typed. */
  readonly step: number;
  readonly title: string;
  readonly hint: string;
  /** The step's text, while the plan has another one. */
  readonly product?: string;
}

const inputDraftKey = (workspaceId: string, planId: string): string =>
  `nimbra.plan-input.${workspaceId}.${planId}`;

export function readInputDraft(workspaceId: string, planId: string): PlanInputDraft | null {
  try {
    const draft: unknown = JSON.parse(readStored(inputDraftKey(workspaceId, planId)) ?? 'null');
    if (!isRecord(draft)) return null;
    const { step, title, hint, product } = draft;
    const isDraft = typeof step === 'number' && typeof title === 'string' && typeof hint === 'string';
    return isDraft ? { step, title, hint, ...(typeof product === 'string' && { product }) } : null;
  } catch {
    return null;
  }
}

export const saveInputDraft = (workspaceId: string, planId: string, draft: PlanInputDraft | null): void =>
  writeStored(inputDraftKey(workspaceId, planId), draft && JSON.stringify(draft));

const textDraftKey = (workspaceId: string, path: string): string =>
  `nimbra.planning-draft.${workspaceId}.${path}`;

/** An unsaved change of a planning text, as long as that text is still the one it was made to. */
export function readTextDraft(workspaceId: string, path: string, original: string): string | null {
  try {
    const draft: unknown = JSON.parse(readStored(textDraftKey(workspaceId, path)) ?? 'null');
    if (!isRecord(draft) || draft.base !== textFingerprint(original)) return null;
    return typeof draft.text === 'string' ? draft.text : null;
  } catch {
    return null;
  }
}

export function saveTextDraft(workspaceId: string, path: string, text: string, original: string): void {
  const draft = text === original ? null : JSON.stringify({ base: textFingerprint(original), text });
  writeStored(textDraftKey(workspaceId, path), draft);
}
