import { type ReactNode, useEffect, useLayoutEffect, useMemo, useState } from 'react';
import { useStore } from 'zustand';
import { targetWordsOf } from '../book/book-profile';
import { onCatalogueChange } from '../book/catalogue-changes';
import { genreRulesFor } from '../library/genres';
import { toast, useApp } from '../state/app-store';
import { isLocallyHosted } from '../state/host-state';
import { invoke, on } from '../state/request';
import { useInlineConfirm } from '../widgets/InlineConfirm';
import { createChapterFlow } from './flow-engine';
import { type ChapterFlowInput, chapterStateOf, draftPathOf, identityOf, nextChapterOf } from './flow-state';

export type ChapterFlow = ReturnType<typeof useChapterFlow>;

/** Puts a copy of a choice in which one value has changed sides. */
function togglePicked<Value>(
  picked: ReadonlySet<Value>,
  value: Value,
  put: (picked: ReadonlySet<Value>) => void,
): void {
  const others = new Set([...picked].filter((one) => one !== value));
  put(others.size < picked.size ? others : others.add(value));
}

/** The chapter workbench of one book. Everything that it does reports by a toast and never fails. */
export function useChapterFlow(input: ChapterFlowInput) {
  const confirm = useInlineConfirm();
  const [flow] = useState(() =>
    createChapterFlow(
      {
        invoke,
        on,
        onCatalogueChange,
        ask: confirm.ask,
        showToast: toast,
        hand: (prompt, to) => useApp.getState().handToAgentWindow(prompt, to),
        openSettle: (target) => useApp.getState().openSettleFor(target),
      },
      input,
    ),
  );
  useLayoutEffect(() => flow.accept(input));
  useEffect(() => flow.start(), [flow]);
  // Another page may have changed the plan.
  const activeTab = useApp((app) => app.activeTab);
  // biome-ignore lint/correctness/useExhaustiveDependencies: coming back to the page is what counts.
  useEffect(() => flow.actions.refreshPlan(), [flow, activeTab]);

  const state = useStore(flow.store);
  const { workspaceId, workspace, profile, genes } = input;
  const draftPath = draftPathOf(input, state);
  const { genre, genreRulesOff } = profile;
  const genreRules = useMemo(() => genreRulesFor({ genre, genreRulesOff }), [genre, genreRulesOff]);
  const draftReady = state.draftIdentity === identityOf(workspaceId, state.chapter, draftPath);
  const stillThere = (ids: readonly string[] = []) =>
    ids.filter((id) => genes.some((gene) => gene.id === id));
  return {
    ...state,
    ...flow.actions,
    togglePicked,
    /** The question before a rewrite; it belongs under the button that asks it. */
    confirmBar: confirm.bar as ReactNode,
    draftPath,
    draftReady,
    /** The draft's file, once the book lists it. */
    existing: input.model.chapters.find(({ path }) => path === draftPath) ?? null,
    next: nextChapterOf(input, state),
    targetWords: targetWordsOf(profile),
    hostedByMe: isLocallyHosted(workspace),
    genreRules,
    styleIds: stillThere(profile.styleIds),
    personaIds: stillThere(profile.personaIds),
    stateOf: (chapter: number) => chapterStateOf(input, state, draftReady, chapter),
  };
}
