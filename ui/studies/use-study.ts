import { useEffect, useState } from 'react';
import { useStore } from 'zustand';
import { useAgentResultWait } from '../book/result-wait';
import { onShelfRename } from '../knowledge/shelf-renames';
import { useApp } from '../state/app-store';
import { invoke } from '../state/request';
import { pageStorage } from '../state/storage';
import { useInlineConfirm } from '../widgets/InlineConfirm';
import type { Study, StudyDeps } from './study-session';

/** The session of a study screen, for as long as the screen is there. */
export function useStudySession<Result, Session>(
  workspaceId: string | null,
  create: (deps: StudyDeps) => Session & { readonly study: Study<Result> },
) {
  const { ask, bar: confirmBar } = useInlineConfirm();
  const [session] = useState(() =>
    create({ invoke, workspaceId, app: useApp.getState, ask, storage: pageStorage, now: Date.now }),
  );
  const { study } = session;
  const state = useStore(study.store);
  useAgentResultWait(state.wait, (mode) => void study.probe(mode));
  useEffect(() => onShelfRename(study.rename), [study]);
  useEffect(() => study.close, [study]);
  return { session, study, state, confirmBar };
}
