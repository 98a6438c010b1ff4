/** The assistant's version of a planning text: asked for, awaited, and taken up or given up by the author. */

import type { StoreApi } from 'zustand/vanilla';
import { textFingerprint } from '../../common/text';
import { loadBookProfile } from '../book/book-profile';
import { forgetText, keepText, openText } from '../book/kept-text';
import { planningReviewPath } from '../book/layout';
import { isAssistantWorking, lookForResult, type ProbeMode } from '../book/result-wait';
import { sendPlanTask } from '../library/plan-step-prompt';
import { type Place, placeOf } from '../state/unsaved';
import { composePlanningReview, parsePlanningReview } from './plan-review';
import { readPlanningFile } from './planning-file';
import {
  failure,
  isAdviceEdited,
  isBusy,
  isDirty,
  isReadOnly,
  NO_ADVICE,
  needsSource,
  type PlanningDeps,
  type PlanningState,
  selectedPath,
  selectedStep,
} from './planning-state';

const WRITTEN = '助手建议已写好，请核对并决定是否采纳。';

export const hintPlaceOf = (workspaceId: string): Place => placeOf(workspaceId, 'planning-hint');

export function createPlanningAdvice(
  deps: PlanningDeps,
  store: StoreApi<PlanningState>,
  askToDiscard: () => Promise<boolean>,
) {
  const { invoke, workspaceId, app, storage, now } = deps;
  const { getState: state, setState: set } = store;

  const place = () => placeOf(workspaceId, `planning-advice/${selectedPath(state())}`);
  const forget = () => forgetText(place());

  const adviceOf = (text: string) => {
    const { suggestion, report } = parsePlanningReview(text);
    return { suggestion: openText(place(), suggestion).text, advised: suggestion, report };
  };

  /** The step that the assistant works on, with the place of its advice. */
  function target() {
    const { plan } = state();
    const step = selectedStep(state());
    return plan && step && { plan, step, path: planningReviewPath(plan.id, step) };
  }

  /** Reads the file itself: the tree that is held here may still list advice that the author has given up since. */
  const textAt = async (path: string) => (await readPlanningFile(invoke, workspaceId, path))?.text ?? null;

  /** Reads the advice for the selected step; answers what to show of it. */
  async function read(): Promise<() => Partial<PlanningState>> {
    const path = isReadOnly(state()) ? undefined : target()?.path;
    const text = path ? await textAt(path) : null;
    // While an assistant works in the book, the advice may be half written.
    if (path && text !== null && (await isAssistantWorking(invoke, workspaceId))) {
      const waiting = { path, baseHash: textFingerprint(''), at: now() };
      return () => ({ waiting });
    }
    return () => (text ? adviceOf(text) : {});
  }

  async function send(): Promise<void> {
    const before = state();
    const asked = target();
    if (!asked || isBusy(before) || needsSource(before) || isReadOnly(before) || isDirty(before)) return;
    if (isAdviceEdited(state()) && !(await askToDiscard())) return;
    forget();
    const { plan, step, path } = asked;
    set({ sending: true, error: '', notice: '' });
    const at = now();
    try {
      const old = (await textAt(path)) ?? '';
      const { prompt } = await composePlanningReview({
        invoke,
        workspaceId,
        planId: plan.id,
        step,
        title: deps.bookTitle(),
        hint: before.hint,
        original: before.draft,
        profile: loadBookProfile(workspaceId),
      });
      const hand = app().handToAgentWindow;
      await sendPlanTask({ prompt, workspaceId, planId: plan.id, invoke, storage, hand });
      forgetText(hintPlaceOf(workspaceId));
      set({
        ...NO_ADVICE,
        waiting: { path, baseHash: textFingerprint(old.trim()), at },
        notice: '已交给助手，建议稿和核对说明写好后可在这里读取。',
      });
    } catch (error) {
      set(failure('交给助手失败', error));
    } finally {
      set({ sending: false });
    }
  }

  async function probe(mode: ProbeMode): Promise<void> {
    const { waiting } = state();
    if (!waiting) return;
    const look = { workspaceId, record: waiting, mode, now: now() };
    const found = await lookForResult(invoke, look).catch(() => null);
    if (!found || found.kind === 'waiting' || state().waiting !== waiting) return;
    if (found.kind === 'written') set({ ...adviceOf(found.text), waiting: null, notice: WRITTEN });
    else set({ waiting: null, notice: '' });
    if (found.kind === 'failed') set({ error: `助手没有写完建议：${found.reason}` });
  }

  async function refresh(): Promise<void> {
    const asked = target();
    if (!asked || (isAdviceEdited(state()) && !(await askToDiscard()))) return;
    forget();
    const { selected } = state();
    set({ error: '' });
    try {
      const text = await textAt(asked.path);
      if (state().selected !== selected) return;
      if (text?.trim()) set({ ...adviceOf(text), waiting: null, notice: WRITTEN });
      else set({ notice: '还没有找到助手建议，请在助手窗口查看执行情况。' });
    } catch (error) {
      set(failure('读取助手建议失败', error));
    }
  }

  async function discard(): Promise<void> {
    const asked = target();
    if (!asked) return;
    const { selected } = state();
    set({ error: '' });
    try {
      await invoke('node:delete', { workspaceId, path: asked.path });
      if (state().selected !== selected) return;
      forget();
      set({ ...NO_ADVICE, notice: '已放弃这份建议，正式规划没有改变。' });
    } catch (error) {
      set(failure('放弃建议失败', error));
    }
  }

  return {
    read,
    forget,
    send,
    probe,
    refresh,
    discard,
    edit(suggestion: string) {
      set({ suggestion });
      keepText(place(), suggestion, state().advised);
    },
  };
}
