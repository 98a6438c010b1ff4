import { useEffect, useMemo, useState } from 'react';
import { useStore } from 'zustand';
import { textFingerprint } from '../../common/text';
import { hasUnnamedRows, planSignature, writablePlan } from '../book/hook-plan';
import { checkPlan, type PlanIssue } from '../book/hook-plan-check';
import { useAgentResultWait } from '../book/result-wait';
import { useIsOnlyAnswered } from '../book/WaitingForResult';
import { useApp } from '../state/app-store';
import { isLocallyHosted } from '../state/host-state';
import { invoke } from '../state/request';
import { pageStorage } from '../state/storage';
import { createHookPlanSession, currentChapterOf, type HookPlanState, isDirty } from './hook-plan-session';

const countRows = ({ hooks, thrills }: HookPlanState['plan']) => hooks.length + thrills.length;

/** The row's colour is that of the worst that is said of it. */
function levelsOf(issues: readonly PlanIssue[]): ReadonlyMap<string, PlanIssue['level']> {
  const levels = new Map<string, PlanIssue['level']>();
  for (const { level, keys } of issues) {
    for (const key of keys) if (levels.get(key) !== 'warn') levels.set(key, level);
  }
  return levels;
}

function viewOf(state: HookPlanState) {
  const { plan, check, materials } = state;
  const writable = writablePlan(plan);
  const hasWritable = countRows(writable) > 0;
  const currentChapter = currentChapterOf(state);
  const issues = hasWritable
    ? checkPlan(writable, { targetChapters: materials?.targetChapters, currentChapter })
    : [];
  return {
    dirty: isDirty(state),
    /** Closing would lose something. */
    holdsText: isDirty(state) || hasUnnamedRows(state.plan),
    inferMode: currentChapter > 0,
    issues,
    issueLevelByKey: levelsOf(issues),
    hasRows: countRows(plan) > 0,
    hasWritable,
    checkStale: check !== null && check.sig !== planSignature(plan),
  };
}

export type HookPlanView = ReturnType<typeof useHookPlan>;

/** The plan of hooks and thrills of one book, with all that its editor needs to know of it. */
export function useHookPlan(workspaceId: string) {
  const [session] = useState(() =>
    createHookPlanSession({
      invoke,
      workspaceId,
      app: useApp.getState,
      storage: pageStorage,
      now: Date.now,
    }),
  );
  const state = useStore(session.store);
  const workspace = useApp(({ workspaces }) => workspaces.find(({ id }) => id === workspaceId));
  useEffect(() => {
    void session.open();
    return session.close;
  }, [session]);
  // Without the saved plan there is nothing that a result could be added to.
  const isReady = !state.loading && state.loadError === null;
  useAgentResultWait(isReady ? state.job : null, (mode) => void session.probe(mode));
  const isOnlyAnswered = useIsOnlyAnswered(
    workspaceId,
    state.job && { path: state.job.path, baseHash: textFingerprint(''), at: state.job.at },
  );
  const view = useMemo(() => viewOf(state), [state]);
  const hostedByMe = isLocallyHosted(workspace);
  const inCloud = workspace?.storageMode === 'cloud';
  return { ...state, ...view, isReady, isOnlyAnswered, hostedByMe, inCloud, session };
}
