import { useEffect, useState } from 'react';
import { defaultPlanPresetFor, usePlanPresets } from '../library/plan-presets';
import { SYNOPSIS_MAX_CHARS, SYNOPSIS_MIN_CHARS } from '../library/synopsis-prompts';
import { writeStored } from '../state/storage';
import { backfillDraftKey, draftKey, hasChosenPreset, loadBackfillDraft, loadDraft } from './drafts';
import type { BackfillStart, OneClickStart } from './starters';

/** What a form adds the author's wishes to. */
type BookInput = Pick<OneClickStart, 'workspaceId' | 'bookTitle' | 'targetChapters'>;

/** A draft that is stored on every change. Its direction follows the genre until the author chooses one. */
function useDraft<Draft extends { readonly presetId: string }>(
  key: string,
  genre: string | undefined,
  load: () => Draft,
) {
  const [{ draft, presetChosen }, setState] = useState(() => ({
    draft: load(),
    presetChosen: hasChosenPreset(key),
  }));
  const library = usePlanPresets();

  // biome-ignore lint/correctness/useExhaustiveDependencies: another library has other defaults.
  useEffect(() => {
    const presetId = defaultPlanPresetFor(genre);
    setState((state) =>
      state.presetChosen || state.draft.presetId === presetId
        ? state
        : { ...state, draft: { ...state.draft, presetId } },
    );
  }, [library, genre]);
  useEffect(() => writeStored(key, JSON.stringify({ ...draft, presetChosen })), [key, draft, presetChosen]);

  const set = (patch: Partial<Draft>) =>
    setState((state) => ({
      draft: { ...state.draft, ...patch },
      presetChosen: state.presetChosen || patch.presetId !== undefined,
    }));
  return { draft, set };
}

export type OneClickForm = ReturnType<typeof useOneClickForm>;

export function useOneClickForm(workspaceId: string, genre: string | undefined) {
  const form = useDraft(draftKey(workspaceId), genre, () => loadDraft(workspaceId));
  const [restartPlan, setRestartPlan] = useState(false);
  const chars = form.draft.synopsis.trim().length;
  return {
    ...form,
    restartPlan,
    setRestartPlan,
    /** Of the synopsis. */
    chars,
    valid: chars >= SYNOPSIS_MIN_CHARS && chars <= SYNOPSIS_MAX_CHARS,
    input: (book: BookInput): OneClickStart => ({ ...book, ...form.draft, restartPlan }),
  };
}

export type BackfillForm = ReturnType<typeof useBackfillForm>;

export function useBackfillForm(workspaceId: string, genre: string | undefined) {
  const form = useDraft(backfillDraftKey(workspaceId), genre, () => loadBackfillDraft(workspaceId));
  return { ...form, input: (book: BookInput): BackfillStart => ({ ...book, ...form.draft }) };
}
