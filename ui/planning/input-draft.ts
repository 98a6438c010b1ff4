/** What was typed for the current step of a plan, kept on this computer until the step is done. */

import { isRecord } from '../../common/values';
import { readStored, writeStored } from '../state/storage';

interface PlanInputDraft {
  /** The plan's step for which it was typed. */
  readonly step: number;
  readonly title: string;
  readonly hint: string;
}

const inputDraftKey = (workspaceId: string, planId: string): string =>
  `nimbra.plan-input.${workspaceId}.${planId}`;

export function readInputDraft(workspaceId: string, planId: string): PlanInputDraft | null {
  try {
    const draft: unknown = JSON.parse(readStored(inputDraftKey(workspaceId, planId)) ?? 'null');
    if (!isRecord(draft)) return null;
    const { step, title, hint } = draft;
    const isDraft = typeof step === 'number' && typeof title === 'string' && typeof hint === 'string';
    return isDraft ? { step, title, hint } : null;
  } catch {
    return null;
  }
}

export const saveInputDraft = (workspaceId: string, planId: string, draft: PlanInputDraft | null): void =>
  writeStored(inputDraftKey(workspaceId, planId), draft && JSON.stringify(draft));
