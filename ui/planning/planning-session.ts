/** A book's planning texts while its author looks through and changes them. It draws nothing. */

import { createStore } from 'zustand/vanilla';
import { messageOf } from '../../common/errors';
import type { TreeNode } from '../../common/records/node';
import type { NovelPlan, NovelPlanStep, NovelPlanSummary } from '../../common/records/plan';
import { nodeAt } from '../../common/tree';
import { loadBookProfile } from '../book/book-profile';
import { invalidateBookStats } from '../book/book-stats';
import { forgetText, keepAside, keepText, openText } from '../book/kept-text';
import { planningReviewPath } from '../book/layout';
import { invalidateBookResources } from '../book/resources';
import {
  type AskedFor,
  isAssistantWorking,
  lookForResult,
  type ProbeMode,
  textFingerprint,
} from '../book/result-wait';
import { readTree } from '../book/tree';
import { sendPlanTask } from '../library/plan-step-prompt';
import type { AppState } from '../state/app-store';
import { latest } from '../state/latest';
import type { Invoke } from '../state/request';
import { placeOf } from '../state/unsaved';
import type { Ask } from '../widgets/confirm';
import { composePlanningReview, parsePlanningReview } from './plan-review';
import {
  IN_FILE,
  IN_RECORD,
  loadPlanningSources,
  type PlanningSource,
  sourcesDiffer,
  takenFrom,
} from './plan-sources';
import { OPENING } from './plan-states';
import { readPlanningFile } from './planning-file';
import { firstSelection, pathOfStep, type Selection, startText } from './planning-rules';
import { refusalOf, savePlanningText } from './planning-save';

export interface PlanningState {
  /** The current plan first. */
  readonly plans: readonly NovelPlanSummary[];
  readonly tree: readonly TreeNode[];
  /** The one shown. */
  readonly plan: NovelPlan | null;
  readonly selected: Selection | null;
  readonly sources: readonly PlanningSource[];
  readonly draft: string;
  /** What was typed to an earlier version of the text. */
  readonly aside: string;
  /** What the draft began with, or was last saved as. */
  readonly original: string;
  /** Hash of the stored file; none when there is no file. */
  readonly sha256: string | null;
  readonly sourceChosen: boolean;
  /** The assistant's version, which the author may edit. */
  readonly suggestion: string;
  /** The same as the assistant wrote it. */
  readonly advised: string;
  readonly report: string;
  readonly hint: string;
  readonly assist: boolean;
  /** The advice file as it was when the work was handed over. */
  readonly waiting: AskedFor | null;
  readonly loading: boolean;
  readonly selectionReady: boolean;
  readonly saving: boolean;
  readonly sending: boolean;
  readonly error: string;
  readonly notice: string;
  /** Raised by each save. */
  readonly revision: number;
}

interface PlanningDeps {
  readonly invoke: Invoke;
  readonly workspaceId: string;
  readonly bookTitle: () => string;
  readonly app: () => Pick<AppState, 'handToAgentWindow'>;
  readonly ask: Ask;
  readonly storage: Pick<Storage, 'getItem' | 'setItem'>;
  readonly now: () => number;
  /** A file was written. */
  readonly onChanged: () => void;
}

export type PlanningSession = ReturnType<typeof createPlanningSession>;

const NO_ADVICE = { suggestion: '', advised: '', report: '', waiting: null };
const NO_TEXT = {
  sources: [],
  draft: '',
  aside: '',
  original: '',
  sha256: null,
  sourceChosen: false,
  selectionReady: false,
  ...NO_ADVICE,
};

export const selectedStep = ({ plan, selected }: PlanningState): NovelPlanStep | null =>
  (selected?.kind === 'step' && plan?.steps.find(({ key }) => key === selected.key)) || null;

export function selectedPath(state: PlanningState): string | null {
  const step = selectedStep(state);
  return step ? pathOfStep(step) : state.selected?.kind === 'file' ? state.selected.path : null;
}

/** A plan that another has taken the place of. */
export const isHistory = ({ plans, plan }: PlanningState): boolean =>
  plan !== null && plans[0]?.id !== plan.id;

export const isReadOnly = (state: PlanningState): boolean =>
  isHistory(state) || selectedStep(state)?.key === OPENING;

export const isDirty = ({ draft, original }: PlanningState): boolean => draft !== original;

const isAdviceEdited = ({ suggestion, advised }: PlanningState) => suggestion !== advised;

/** Whether the text or the advice holds words that are nowhere else yet. */
export const holdsText = (state: PlanningState): boolean => isDirty(state) || isAdviceEdited(state);

/** The places disagree, and the author has not said which one counts. */
export const needsSource = (state: PlanningState): boolean =>
  !state.sourceChosen && !isHistory(state) && sourcesDiffer(state.sources);

/** A step without a text would be no step. */
const isBlank = (state: PlanningState, text: string) => selectedStep(state) !== null && !text.trim();

export function canSave(state: PlanningState): boolean {
  const { loading, saving, selectionReady, draft, sources } = state;
  const isFree = selectionReady && !loading && !saving && !needsSource(state);
  return isFree && (isDirty(state) || sourcesDiffer(sources)) && !isBlank(state, draft);
}

export const canAdopt = (state: PlanningState): boolean =>
  !state.saving && !needsSource(state) && state.suggestion.trim() !== '';

export function createPlanningSession(deps: PlanningDeps) {
  const { invoke, workspaceId, app, ask, storage, now } = deps;
  const hintPlace = placeOf(workspaceId, 'planning-hint');
  const store = createStore<PlanningState>(() => ({
    plans: [],
    tree: [],
    plan: null,
    selected: null,
    ...NO_TEXT,
    hint: openText(hintPlace).text,
    assist: false,
    loading: true,
    saving: false,
    sending: false,
    error: '',
    notice: '',
    revision: 0,
  }));
  const { getState: state, setState: set } = store;
  /** Each question overtakes the one before it. */
  const overtake = latest();
  /** Key of the step that the drawer was opened for. */
  let wanted: string | undefined;
  let backup: string | null = null;

  const fail = (what: string) => (error: unknown) => set({ error: `${what}：${messageOf(error)}` });

  /** Runs the question; its answer counts only while no newer one was asked. */
  async function load(what: string, question: () => Promise<() => unknown>): Promise<void> {
    const isCurrent = overtake();
    set({ loading: true, error: '' });
    try {
      const apply = await question();
      if (isCurrent()) await apply();
    } catch (error) {
      if (isCurrent()) fail(what)(error);
    } finally {
      if (isCurrent()) set({ loading: false });
    }
  }

  // Opening.

  const open = (stepKey?: string, assist = false) =>
    load('读取本书规划失败', async () => {
      wanted = stepKey;
      const [{ items: plans = [] }, tree] = await Promise.all([
        invoke('knowledge:plan-list', { workspaceId }),
        readTree(invoke, workspaceId),
      ]);
      return () => {
        set({ plans, tree, assist });
        const [current] = plans;
        return current ? showPlan(current.id) : select(firstSelection(null, tree));
      };
    });

  const showPlan = (id: string) =>
    load('读取规划失败', async () => {
      const plan = await invoke('knowledge:plan-get', { id });
      return () => {
        set({ plan });
        return select(firstSelection(plan, state().tree, wanted));
      };
    });

  async function select(selected: Selection | null): Promise<void> {
    backup = null;
    set({ ...NO_TEXT, selected, error: '', notice: '' });
    if (!selected) return;
    await load('读取规划内容失败', async () => {
      const before = state();
      const step = selectedStep(before);
      const { sources, sha256 } = await readSelection(before, step);
      const text = startText(sources, { stepKey: step?.key, isHistory: isHistory(before) });
      const advice = step && !isReadOnly(before) ? await readAdvice(before, step) : null;
      // While a turn works in the book, it may be half of one.
      const isHalf = advice !== null && (await isAssistantWorking(invoke, workspaceId));
      const path = adviceTarget()?.path;
      const waiting = isHalf && path ? { path, baseHash: textFingerprint(''), at: now() } : null;
      const opened = isReadOnly(before) ? { text, aside: '' } : openText(place(), text);
      return () =>
        set({
          sources,
          sha256,
          draft: opened.text,
          aside: opened.aside,
          original: text,
          selectionReady: true,
          ...(advice && !isHalf ? adviceOf(advice) : { waiting }),
        });
    });
  }

  async function readSelection({ plan, tree }: PlanningState, step: NovelPlanStep | null) {
    if (plan && step?.key === OPENING) {
      return { sources: [{ label: IN_RECORD, text: plan.products[OPENING] ?? '' }], sha256: null } as const;
    }
    if (plan && step) {
      const { items: entries = [] } = plan.baseId
        ? await invoke('knowledge:entries', { baseId: plan.baseId, includeDisabled: true })
        : {};
      const read = await loadPlanningSources({ invoke, workspaceId, plan, step, tree, entries });
      return { sources: read.sources, sha256: read.file?.sha256 ?? null };
    }
    const path = selectedPath(state()) ?? '';
    const file = await readPlanningFile(invoke, workspaceId, path, nodeAt(tree, path));
    const sources: readonly PlanningSource[] = file ? [{ label: IN_FILE, text: file.text }] : [];
    return { sources, sha256: file?.sha256 ?? null };
  }

  const place = () => placeOf(workspaceId, `planning/${selectedPath(state())}`);

  const advicePlace = () => placeOf(workspaceId, `planning-advice/${selectedPath(state())}`);

  /** An unsaved text outlives a power cut. */
  function keepDraft(): void {
    if (!isReadOnly(state())) keepText(place(), state().draft, state().original);
  }

  // Leaving.

  const isBusy = () => state().saving || state().sending;

  /** A save that was begun while the question stood open is not left. */
  const askToDiscard = async () =>
    (await ask({
      title: '规划修改尚未保存',
      message: '切换后未保存的修改会丢失。',
      okText: '放弃修改',
      cancelText: '继续编辑',
      danger: true,
    })) && !isBusy();

  /** Every way out of the current text: asks before words are lost. */
  async function choose(go: () => unknown): Promise<void> {
    if (isBusy()) return;
    if (holdsText(state())) {
      if (!(await askToDiscard())) return;
      forgetText(place());
      forgetText(advicePlace());
    }
    await go();
  }

  /** Puts another text into the field; what was typed there stands beside it. */
  function replaceDraft(text: string, original: string, typed: string): void {
    keepAside(place(), typed);
    set({ draft: text, original, aside: typed });
    keepDraft();
  }

  const ownText = () => (isDirty(state()) ? state().draft : '');

  /** After a conflict or a failure: everything is read anew, and nothing that was typed is lost. */
  async function reload(): Promise<void> {
    const { selected, plan } = state();
    if (isBusy()) return;
    await load('读取本书规划失败', async () => {
      const [{ items: plans = [] }, tree] = await Promise.all([
        invoke('knowledge:plan-list', { workspaceId }),
        readTree(invoke, workspaceId),
      ]);
      const latest = plan && (await invoke('knowledge:plan-get', { id: plan.id }));
      return () => {
        set({ plans, tree, plan: latest });
        return select(selected ?? firstSelection(latest, tree, wanted));
      };
    });
  }

  // Saving.

  async function save(text: string): Promise<void> {
    const before = state();
    const { plan, sources, sha256, saving, draft } = before;
    const path = selectedPath(before);
    if (path === null || saving || isReadOnly(before) || needsSource(before) || isBlank(before, text)) return;
    const refusal = refusalOf(path, text);
    if (refusal) {
      set({ error: refusal });
      return;
    }
    set({ saving: true, error: '', notice: '' });
    let isWritten = false;
    try {
      const saved = await savePlanningText({
        invoke,
        workspaceId,
        plan,
        step: selectedStep(before),
        path,
        text,
        sources,
        backup,
        baseSha: sha256,
        now: now(),
        onBackup: (at) => {
          backup = at;
        },
        onWritten: (hash) => {
          isWritten = true;
          set({ sha256: hash });
        },
      });
      backup = null;
      set({
        ...saved,
        original: text,
        sourceChosen: true,
        revision: state().revision + 1,
        // What was typed meanwhile is still to be saved.
        ...(state().draft === draft ? { draft: text } : {}),
      });
      keepDraft();
    } catch (error) {
      const what = isWritten
        ? '规划文件已保存，但设定集或规划记录未能更新，请保留内容并重试：'
        : '保存失败：';
      set({ error: `${what}${messageOf(error)}${backup ? ` 原内容保存在 ${backup}。` : ''}` });
    } finally {
      set({ saving: false });
      if (isWritten) {
        invalidateBookStats(workspaceId);
        invalidateBookResources(workspaceId);
        deps.onChanged();
      }
    }
  }

  /** The suggestion takes the draft's place, so a draft with changes of its own is asked for first. */
  async function adopt(): Promise<void> {
    if (!canAdopt(state()) || (isDirty(state()) && !(await askToDiscard()))) return;
    const { suggestion } = state();
    await save(suggestion);
    if (state().original !== suggestion) return;
    forgetText(advicePlace());
    set({ advised: suggestion });
  }

  // The assistant.

  const adviceOf = (text: string) => {
    const { suggestion, report } = parsePlanningReview(text);
    return { suggestion: openText(advicePlace(), suggestion).text, advised: suggestion, report };
  };

  /** The tree that is held here may still promise an advice that was given up since. */
  const readAdvice = async ({ plan }: PlanningState, step: NovelPlanStep) =>
    (await readPlanningFile(invoke, workspaceId, planningReviewPath(plan!.id, step)))?.text ?? null;

  /** The step that the assistant works on, with the place of its advice. */
  function adviceTarget() {
    const { plan } = state();
    const step = selectedStep(state());
    return plan && step && { plan, step, path: planningReviewPath(plan.id, step) };
  }

  async function send(): Promise<void> {
    const before = state();
    const target = adviceTarget();
    if (!target || isBusy() || needsSource(before) || isReadOnly(before) || isDirty(before)) return;
    if (isAdviceEdited(state()) && !(await askToDiscard())) return;
    forgetText(advicePlace());
    const { plan, step, path } = target;
    set({ sending: true, error: '', notice: '' });
    const at = now();
    try {
      const old = (await readPlanningFile(invoke, workspaceId, path))?.text ?? '';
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
      forgetText(hintPlace);
      set({
        ...NO_ADVICE,
        waiting: { path, baseHash: textFingerprint(old.trim()), at },
        notice: '已交给助手，建议稿和核对说明写好后可在这里读取。',
      });
    } catch (error) {
      fail('交给助手失败')(error);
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
    if (found.kind === 'written') {
      set({ ...adviceOf(found.text), waiting: null, notice: '助手建议已写好，请核对并决定是否采纳。' });
    } else set({ waiting: null, notice: '' });
    if (found.kind === 'failed') set({ error: `助手没有写完建议：${found.reason}` });
  }

  async function refreshSuggestion(): Promise<void> {
    const target = adviceTarget();
    if (!target || (isAdviceEdited(state()) && !(await askToDiscard()))) return;
    forgetText(advicePlace());
    const { selected } = state();
    set({ error: '' });
    try {
      const text = (await readPlanningFile(invoke, workspaceId, target.path))?.text;
      if (state().selected !== selected) return;
      if (text?.trim()) {
        set({ ...adviceOf(text), waiting: null, notice: '助手建议已写好，请核对并决定是否采纳。' });
      } else set({ notice: '还没有找到助手建议，请在助手窗口查看执行情况。' });
    } catch (error) {
      fail('读取助手建议失败')(error);
    }
  }

  async function discardSuggestion(): Promise<void> {
    const target = adviceTarget();
    if (!target) return;
    const { selected } = state();
    set({ error: '' });
    try {
      await invoke('node:delete', { workspaceId, path: target.path });
      if (state().selected !== selected) return;
      forgetText(advicePlace());
      set({ ...NO_ADVICE, notice: '已放弃这份建议，正式规划没有改变。' });
    } catch (error) {
      fail('放弃建议失败')(error);
    }
  }

  return {
    store,
    open,
    choose,
    adopt,
    send,
    probe,
    refreshSuggestion,
    discardSuggestion,
    save: () => save(state().draft),
    showPlan: (id: string) => choose(() => showPlan(id)),
    async selectStep(key: string, assist = false) {
      const { selected } = state();
      // The panel alone opens over the text that is there already.
      if (selected?.kind === 'step' && selected.key === key) set({ assist });
      else {
        await choose(() => {
          set({ assist });
          return select({ kind: 'step', key });
        });
      }
    },
    selectFile: (path: string) =>
      choose(() => {
        set({ assist: false });
        return select({ kind: 'file', path });
      }),
    loadSource(source: PlanningSource) {
      if (isBusy()) return;
      const text = takenFrom(source.text, state().sources);
      replaceDraft(text, text, ownText() || state().aside);
      set({ sourceChosen: true });
    },
    reload,
    takeAside: () => replaceDraft(state().aside, state().original, ownText()),
    dropAside() {
      keepAside(place(), '');
      set({ aside: '' });
    },
    setPlan: (plan: NovelPlan) => set({ plan }),
    setDraft(draft: string) {
      set({ draft });
      keepDraft();
    },
    setSuggestion(suggestion: string) {
      set({ suggestion });
      keepText(advicePlace(), suggestion, state().advised);
    },
    setHint(hint: string) {
      set({ hint });
      keepText(hintPlace, hint);
    },
    openAssist: () => set({ assist: true }),
    close() {
      overtake();
      set({ waiting: null });
    },
  };
}
