import { useEffect, useRef, useState } from 'react';
import { useStore } from 'zustand';
import type { WorkspaceListItem } from '../../common/records/workspace';
import type { BookModel } from '../book/book-model';
import { useAgentResultWait } from '../book/result-wait';
import { useApp } from '../state/app-store';
import { invoke } from '../state/request';
import { pageStorage } from '../state/storage';
import { useInlineConfirm } from '../widgets/InlineConfirm';
import { createRebuildFlow } from './rebuild-flow';

/** The rebuild of one book, for as long as its panel is there. */
export function useRebuildFlow(workspaceId: string, workspace: WorkspaceListItem | null, model: BookModel) {
  const { ask, bar: confirmBar } = useInlineConfirm();
  const latest = useRef({ workspace, model });
  const [flow] = useState(() =>
    createRebuildFlow({
      invoke,
      workspaceId,
      ask,
      app: useApp.getState,
      storage: pageStorage,
      now: Date.now,
      workspace: () => latest.current.workspace,
      model: () => latest.current.model,
    }),
  );
  const { loading, chapters, currentChapter } = model;
  useEffect(() => {
    latest.current = { workspace, model };
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: the flow reads the model that changed.
  useEffect(() => flow.accept(), [flow, loading, chapters, currentChapter]);

  const state = useStore(flow.store);
  const { phase, cur } = state;
  useAgentResultWait(phase === 'awaiting' ? cur : null, (mode) => void flow.check(mode));
  return { flow, state, confirmBar };
}
