/** The plan of hooks and thrills while its author works on it. It draws nothing. */

import { createStore } from 'zustand/vanilla';
import { messageOf } from '../../common/errors';
import { textFingerprint } from '../../common/text';
import { invalidateBookStats } from '../book/book-stats';
import {
  type DueSuggestion,
  hasUnnamedRows,
  mergeGenerated,
  normalizeDueSuggestions,
  planSignature,
  withUnnamedRows,
  writablePlan,
} from '../book/hook-plan';
import { checkPlan } from '../book/hook-plan-check';
import {
  type InferInfo,
  loadInferInfo,
  loadInferMaterials,
  loadPlanMaterials,
  type PlanMaterials,
} from '../book/hook-plan-materials';
import {
  buildPlanCheckPrompt,
  buildPlanGeneratePrompt,
  buildPlanInferPrompt,
} from '../book/hook-plan-prompts';
import { type PlanCheckResult, parseCheckText, parseDraftText } from '../book/hook-plan-results';
import {
  applyDueSuggestions,
  discardFile,
  loadSavedPlan,
  readDraft,
  savePlan,
  writeStub,
} from '../book/hook-plan-store';
import { emptyPlan, type HookPlan, type PlanHook } from '../book/plan-rows';
import { inTurn, lookForResult, orderRewrite, type ProbeMode, STILL_WRITING } from '../book/result-wait';
import { boundSkillBlock, requireHookPlanSkill } from '../library/skill-binding';
import type { AppState } from '../state/app-store';
import { HOSTED_ONLY, isLocallyHosted, outOfReachText } from '../state/host-state';
import { latest } from '../state/latest';
import type { Invoke } from '../state/request';
import { keepUnsaved, placeOf, readUnsaved } from '../state/unsaved';
import { type HookPlanJob, RESULT_PATH, readJob, writeJob } from './hook-plan-job';
import { createPlanTable } from './plan-table';
import { rebasePlan } from './rebase-plan';

/** A plan that the assistant wrote, with its advice on hooks that are planted already. */
interface PlanOffer {
  readonly plan: HookPlan;
  /**
   * Stays unparsed here: takeDue checks the suggestions against the ledger as it stands when the
   * draft is taken, not when it was written.
   */
  readonly dueRaw: readonly unknown[];
}

export interface HookPlanState {
  readonly loading: boolean;
  /** Until the saved plan is read, nothing may be edited: it would be saved over. */
  readonly loadError: string | null;
  /** The table. */
  readonly plan: HookPlan;
  /** What ledger and file held when they were last read: the next save compares with it. */
  readonly base: {
    /**
     * The common ancestor for reload's merge and the measure for isTableDirty. An edit to the
     * table must leave it alone, or the edit would no longer count as unsaved.
     */
    readonly plan: HookPlan;
    readonly saved: readonly PlanHook[];
    readonly thrillText: string | null;
  };
  /**
   * Null until loadMaterials has succeeded once. A failure while opening is swallowed, so
   * checkWithAgent loads them itself when it finds null.
   */
  readonly materials: PlanMaterials | null;
  readonly skillStatus: string;
  readonly saving: boolean;
  /** Work is being prepared for the assistant. */
  readonly handing: boolean;
  readonly job: HookPlanJob | null;
  readonly note: string | null;
  /** Why the job's result cannot be read. */
  readonly unreadable: string | null;
  /**
   * Set by open() when a readable draft lies in its file. It waits there until the author takes or
   * drops it, or the next generation clears it.
   */
  readonly offer: PlanOffer | null;
  readonly adopted: { readonly hooks: number; readonly thrills: number } | null;
  /** The assistant's review and the table that it came for. */
  readonly check: { readonly result: PlanCheckResult; readonly sig: string } | null;
  /** The row that takes the focus next. */
  readonly focusKey: string | null;
  readonly inferInfo: InferInfo | null;
  readonly due: readonly DueSuggestion[];
}

interface HookPlanDeps {
  readonly invoke: Invoke;
  readonly workspaceId: string;
  readonly app: () => Pick<AppState, 'workspaces' | 'showToast' | 'handToAgentWindow'>;
  readonly storage: Pick<Storage, 'getItem' | 'setItem' | 'removeItem'>;
  readonly now: () => number;
}

export type HookPlanSession = ReturnType<typeof createHookPlanSession>;

const ASKED = { generate: '伏笔和爽点计划', check: '计划检查' } as const;

const counts = ({ hooks, thrills }: HookPlan) => ({ hooks: hooks.length, thrills: thrills.length });

const initialState = (): HookPlanState => ({
  loading: true,
  loadError: null,
  plan: emptyPlan(),
  base: { plan: emptyPlan(), saved: [], thrillText: null },
  materials: null,
  skillStatus: '正在读取伏笔 Skill…',
  saving: false,
  handing: false,
  job: null,
  note: null,
  unreadable: null,
  offer: null,
  adopted: null,
  check: null,
  focusKey: null,
  inferInfo: null,
  due: [],
});

/**
 * Compares signatures, not objects: reload and the table's edits make new plan objects even where
 * the content is the same.
 */
const isTableDirty = ({ plan, base }: HookPlanState): boolean =>
  planSignature(plan) !== planSignature(base.plan);

/**
 * Checked suggestions count as unsaved work because save() applies them too, so a table without
 * edits can still need a save.
 */
export const isDirty = (now: HookPlanState): boolean =>
  isTableDirty(now) || now.due.some(({ checked }) => checked);

/** 0 while nothing is written, or that is not known. */
export const currentChapterOf = ({ inferInfo }: HookPlanState): number => inferInfo?.currentChapter ?? 0;

export function createHookPlanSession(deps: HookPlanDeps) {
  const { invoke, workspaceId, app, storage, now } = deps;
  const store = createStore<HookPlanState>(initialState);
  const { getState: state, setState: set } = store;
  const d = { invoke };
  // Work that was begun before close() goes on running. After its awaits it must look at this flag
  // before it puts results into the store.
  let isOpen = false;
  const askToOpen = latest();
  /** The table holds the assistant's draft, so that the draft's file can go after a save. */
  let draftTaken = false;
  /** The table as it was last loaded or handed to a save, and whether all of it went through. */
  let sent = state().plan;
  // False from the start of a save until the plan's rows are known to be stored. While it is
  // false, reload merges and does not simply replace the table.
  let isAllSaved = true;

  const discard = (kind: HookPlanJob['kind']) => discardFile(d, workspaceId, RESULT_PATH[kind]);
  const workspace = () => app().workspaces.find(({ id }) => id === workspaceId);
  const toast = (...message: Parameters<AppState['showToast']>) => app().showToast(...message);

  // Store and storage change together, so that open() finds the same job again after a restart.
  // The unreadable message belonged to the previous job and goes with it.
  function setJob(job: HookPlanJob | null): void {
    set({ job, unreadable: null });
    writeJob(workspaceId, storage, job);
  }

  // An unsaved table outlives a power cut.

  const place = placeOf(workspaceId, 'hook-plan');

  function keepTable(now: HookPlanState): void {
    const isTyped = isTableDirty(now) || hasUnnamedRows(now.plan);
    keepUnsaved(place, isTyped ? { base: now.base.plan, plan: now.plan } : undefined);
  }

  /** Puts back the table that was left unsaved. A save may have stored part of it, so it counts as sent. */
  function recallTable(): void {
    // The cast checks nothing; the shape rests on keepTable, which writes exactly base and plan
    // under the same place.
    const kept = readUnsaved(place) as { readonly base: HookPlan; readonly plan: HookPlan } | undefined;
    if (!kept) return;
    const { base, plan } = kept;
    // This is a new object, so `table === sent` in reload is false and the recalled rows are
    // merged, not replaced. The base's hooks are added because the interrupted save was given
    // those as well.
    sent = { ...plan, hooks: [...plan.hooks, ...base.hooks] };
    set({ plan, base: { ...state().base, plan: base } });
  }

  // Nothing is stored while loading, so a half-opened table cannot replace the kept one. The
  // switch of loading to false counts as a change, which stores the merged table once at the end
  // of open().
  store.subscribe((now, before) => {
    const isChanged = now.plan !== before.plan || now.base !== before.base || now.loading !== before.loading;
    if (isOpen && isChanged && !now.loading && now.loadError === null) keepTable(now);
  });

  // Opening.

  /** Reads the saved plan; what the author has in the table beyond it stays. */
  async function reload(): Promise<boolean> {
    try {
      const { plan, saved, thrillText } = await loadSavedPlan(d, workspaceId);
      // Read after the await, so that rows typed while the plan was being loaded take part in the
      // merge.
      const { base, plan: table } = state();
      // Compares identity on purpose: any edit makes a new plan object. If nothing was edited and
      // the last save went through, the plan just read replaces the table; otherwise the author's
      // changes are rebased onto it.
      const isSettled = isAllSaved && table === sent;
      const merged = isSettled ? plan : rebasePlan(plan, { base: base.plan, sent, now: table });
      // Rows without a name exist in the table alone, so they are carried over from it, or each
      // reload would drop them. The result becomes the new `sent`, and with the same object in the
      // store the table counts as settled.
      sent = withUnnamedRows(merged, table);
      isAllSaved = true;
      set({ base: { plan, saved, thrillText }, plan: sent, loadError: null });
      return true;
    } catch (error) {
      // Table, base and `sent` stay as they were. While loadError is set, save() refuses, probe()
      // takes no result and the subscriber stores nothing; a successful reload lifts all three.
      set({ loadError: messageOf(error) || '读取失败' });
      return false;
    }
  }

  // Throws when the skill cannot be had. open() shows that as the skill status, while generate()
  // lets it end the handover with a toast.
  async function requireSkill() {
    const skills = await requireHookPlanSkill(invoke);
    set({ skillStatus: `生成时使用「${skills.map(({ name }) => name).join('、')}」Skill。` });
    return skills;
  }

  const loadMaterials = () => loadPlanMaterials(d, workspaceId, workspace()?.name ?? '');

  async function open(): Promise<void> {
    isOpen = true;
    const isLatest = askToOpen();
    // False after close() or once a later open() has begun. It is asked after each awaited step,
    // so that an outdated opening stops before it changes more.
    const isCurrent = () => isOpen && isLatest();
    set({ loading: true });
    // Must come before reload(), which merges whatever table is in the store with the saved plan.
    // Called afterwards, it would replace the fresh base with the old one.
    recallTable();
    await reload();
    if (!isCurrent()) return;
    // Neither this nor the chapter lookup is awaited, so slow material does not hold up the table.
    // If one fails, its field keeps its earlier value.
    loadMaterials().then(
      (materials) => set({ materials }),
      () => {},
    );
    loadInferInfo(d, workspaceId).then(
      (inferInfo) => set({ inferInfo }),
      () => {},
    );
    requireSkill().catch((error) => set({ skillStatus: messageOf(error) }));
    const job = readJob(workspaceId, storage);
    setJob(job);
    // While a generate job is open, its result belongs to probe(), so no draft is offered here.
    // Otherwise a draft that was adopted but not saved turns up again as an offer.
    if (job?.kind !== 'generate') {
      const draft = await readDraft(d, workspaceId);
      if (!isCurrent()) return;
      if (draft.kind === 'ok') set({ offer: { plan: draft.plan, dueRaw: draft.dueRaw } });
    }
    set({ loading: false });
  }

  // The assistant's results.

  function adopt(plan: HookPlan): void {
    // The draft's file is kept for now; save() removes it once the table that holds the draft is
    // stored.
    draftTaken = true;
    set({ plan: mergeGenerated(state().plan, plan), adopted: counts(plan), offer: null, note: null });
  }

  /** Answers how many suggestions fit the ledger as it is. */
  async function takeDue(dueRaw: readonly unknown[]): Promise<number> {
    if (dueRaw.length === 0) return 0;
    try {
      const { planted, currentChapter } = await loadInferMaterials(d, workspaceId, 0);
      const due = normalizeDueSuggestions(dueRaw, planted, currentChapter);
      set({ due });
      return due.length;
    } catch {
      // A ledger that cannot be read counts as no suggestions. The draft's rows are in the table
      // by then and stay there.
      return 0;
    }
  }

  const probe = inTurn(async (mode) => {
    const { job, loadError } = state();
    if (!job) return;
    if (loadError !== null) {
      // Before the saved plan is read, every row of the result would count as new.
      if (mode === 'manual') toast('err', '已保存的计划还没读到：先重新读取，再读结果');
      return;
    }
    const { kind, path, at } = job;
    const record = { path, at, baseHash: textFingerprint('') };
    // Answers null for text that can be taken and otherwise the parser's message, which comes back
    // as the error of an unreadable result.
    const check = (text: string) => {
      const read = kind === 'generate' ? parseDraftText(text) : parseCheckText(text);
      return read.kind === 'bad' ? read.message : null;
    };
    const look = { workspaceId, record, mode, now: now(), check };
    // A failed lookup counts as nothing found and leaves the job for the next probe. The job is
    // compared by identity afterwards, because it may have been cancelled or replaced during the
    // wait.
    const found = await lookForResult(invoke, look).catch(() => null);
    // Once the editor is closed, the result stays in its file until the next opening.
    if (!found || !isOpen || state().job !== job) return;
    if (found.kind === 'written') await take(job, found.text);
    else if (found.kind === 'unreadable') showBad(job, found.error, mode);
    else if (found.kind === 'waiting') showNothing(job, found.isWorking, mode);
    else {
      // Whatever else was found ends the job, so that new work can be handed over. Just a failure
      // with a reason is told to the author.
      setJob(null);
      if (found.kind === 'failed') toast('err', `${ASKED[kind]}没有做完：${found.reason}`);
    }
  });

  async function take({ kind }: HookPlanJob, text: string): Promise<void> {
    const draft = kind === 'generate' ? parseDraftText(text) : null;
    const check = kind === 'check' ? parseCheckText(text) : null;
    if (draft?.kind === 'ok') await takeDraft(draft);
    if (check?.kind === 'ok') takeCheck(check.result);
  }

  function showBad({ kind }: HookPlanJob, message: string, mode: ProbeMode): void {
    const what = kind === 'generate' ? '助手写的结果读不出来：' : '助手写的检查结果读不出来：';
    // Setting `unreadable` is what enables askToRewrite(). The job stays, because the rewritten
    // result is expected at the same path.
    set({ note: `${what}${message}`, unreadable: message });
    if (mode === 'manual') toast('err', `${what}${message}`);
  }

  async function askToRewrite(): Promise<void> {
    const { job, unreadable } = state();
    if (!job || unreadable === null) return;
    // Cleared before the request goes out, so a second call meanwhile stops at the guard above.
    set({ note: null, unreadable: null });
    const stage = job.kind === 'generate' ? 'plan' : 'audit';
    const rewrite = { workspaceId, stage, record: job, error: unreadable };
    await orderRewrite(invoke, rewrite, app().handToAgentWindow);
  }

  function showNothing({ kind, path }: HookPlanJob, isWorking: boolean, mode: ProbeMode): void {
    if (mode !== 'manual') return;
    const what = kind === 'generate' ? '结果' : '检查结果';
    const missing = `还没找到助手写的${what}。让助手把 JSON 写进 ${path}，写完再点「读取结果」。`;
    toast('hint', isWorking ? STILL_WRITING : missing);
  }

  async function takeDraft({ plan, dueRaw }: PlanOffer): Promise<void> {
    adopt(plan);
    // Runs before the first await, so that a later probe finds no job and cannot merge the same
    // draft twice.
    setJob(null);
    const due = await takeDue(dueRaw);
    const { hooks, thrills } = counts(plan);
    const more = due > 0 ? `，另有 ${due} 条已埋伏笔的收章建议` : '';
    toast('ok', `助手排好了：伏笔 ${hooks} 条、爽点 ${thrills} 个${more}，已放进表格（还没保存）`);
  }

  function takeCheck(result: PlanCheckResult): void {
    set({ check: { result, sig: planSignature(state().plan) }, note: null });
    setJob(null);
    void discard('check');
    const { length } = result.issues;
    toast('ok', length > 0 ? `助手给了 ${length} 条检查意见` : '助手检查过了，没发现明显问题');
  }

  // Saving.

  async function applyDue() {
    const failed: string[] = [];
    const moved = new Set<string>();
    // Goes one suggestion at a time, so that success is known for each hook. A failed one stays in
    // the list, still checked, and the next save tries it again.
    for (const suggestion of state().due.filter(({ checked }) => checked)) {
      const tally = await applyDueSuggestions(d, [suggestion]);
      failed.push(...tally.failed);
      if (tally.updated > 0) moved.add(suggestion.hookId);
    }
    // Reads the list anew, because the author may have toggled suggestions during the calls.
    const left = state().due.filter(({ hookId }) => !moved.has(hookId));
    // Once all checked suggestions are done, the author does not need the others.
    const isDone = moved.size > 0 && failed.length === 0 && !left.some(({ checked }) => checked);
    // With five suggestions and two checked, both applied, the list is emptied. If one of the two
    // fails, four stay: the failed one and the three unchecked.
    set({ due: isDone ? [] : left });
    return { moved: moved.size, failed };
  }

  async function save(): Promise<boolean> {
    const { saving, base, plan, loadError } = state();
    if (saving || loadError !== null) return false;
    set({ saving: true });
    // Both marks are set before anything is written. If savePlan throws half-way, the next reload
    // still knows what was sent and that it may be stored in part.
    sent = plan;
    isAllSaved = false;
    try {
      const tally = await savePlan(d, workspaceId, plan, base.saved, base.thrillText);
      const due = await applyDue();
      const failed = [...tally.failed, ...due.failed];
      invalidateBookStats(workspaceId);
      // Looks at the plan's rows alone; failed suggestions live in their own list. The mark must
      // be set before reload(), which chooses by it between replacing and merging.
      isAllSaved = tally.failed.length === 0;
      const isRead = await reload();
      if (failed.length > 0) {
        const what = `有 ${failed.length} 条没保存成功（已保留在表格里，可以再点一次保存）`;
        set({ note: `${what}：${failed.join('；')}` });
        toast('err', `保存了一部分，另有 ${failed.length} 条失败`);
        return false;
      }
      const { created, updated, deleted, thrills } = tally;
      const parts = [`伏笔：新增 ${created} · 更新 ${updated} · 移除 ${deleted}`, `爽点 ${thrills} 个`];
      if (due.moved > 0) parts.push(`改了 ${due.moved} 条已埋伏笔的收章`);
      set({ note: null });
      if (hasUnnamedRows(state().plan)) parts.push('没起名或没写内容的几行还留在表格里');
      toast('ok', `计划已保存（${parts.join('；')}）`);
      // An open generate job uses the same file for its coming result, so the old draft must not
      // be discarded then.
      if (draftTaken && state().job?.kind !== 'generate') {
        draftTaken = false;
        set({ adopted: null });
        void discard('generate');
      }
      // False if the plan was stored but could not be read again. Callers such as isSaved() then
      // stop, since the base is out of date.
      return isRead;
    } catch (error) {
      toast('err', `保存失败：${messageOf(error)}`);
      return false;
    } finally {
      set({ saving: false });
    }
  }

  // Handing work to the assistant.

  function isHostedHere(): boolean {
    if (isLocallyHosted(workspace())) return true;
    toast('err', outOfReachText(workspace(), HOSTED_ONLY));
    return false;
  }

  /** Prepares and hands over one piece of work; the assistant has only one at a time. */
  async function handOver(kind: HookPlanJob['kind'], prepare: () => Promise<Work | null>): Promise<void> {
    const { job, saving, handing } = state();
    // The host check stands last because it shows a toast; the other three refuse silently.
    if (job || saving || handing || !isHostedHere()) return;
    set({ handing: true });
    try {
      const work = await prepare();
      // Null means that prepare() gave up, for example after a failed save. If the editor was
      // closed meanwhile, nothing is handed over either.
      if (!work || !isOpen) return;
      const path = RESULT_PATH[kind];
      // Comes before setJob, so a stub that cannot be written leaves no job behind that would
      // block further work.
      await writeStub(d, workspaceId, path);
      // Older results are voided this late so that a failed preparation leaves them in place.
      set({ note: null, ...work.clears });
      setJob({ kind, path, at: now(), ...(work.mode ? { mode: work.mode } : {}) });
      app().handToAgentWindow(work.prompt, { workspaceId, stage: work.stage, autoSend: true });
    } catch (error) {
      toast('err', `没能交给助手：${messageOf(error)}`);
    } finally {
      set({ handing: false });
    }
  }

  const isSaved = async () => !isDirty(state()) || (await save());

  const generate = () =>
    handOver('generate', async () => {
      // Asked for first: without the skill the work ends before the author's table is saved.
      const skills = await requireSkill();
      if (!(await isSaved())) return null;
      const materials = await loadMaterials();
      const inferInfo = await loadInferInfo(d, workspaceId);
      set({ materials, inferInfo });
      const { title, genre, targetChapters, sections } = materials;
      const task = { title, genre, targetChapters, sections, existing: writablePlan(state().plan) };
      // With currentChapter 0 the plan is made from scratch; from 1 on the prompt also gets the
      // infer materials, and the job is marked 'infer'.
      const goesOn = inferInfo.currentChapter > 0;
      const prompt = goesOn
        ? buildPlanInferPrompt({ ...task, ...(await loadInferMaterials(d, workspaceId)) })
        : buildPlanGeneratePrompt(task);
      return {
        prompt: `${prompt}\n\n${boundSkillBlock(skills)}`,
        stage: 'plan',
        ...(goesOn ? { mode: 'infer' } : {}),
        clears: { adopted: null, offer: null, due: [] },
      };
    });

  async function checkWithAgent(): Promise<void> {
    // Taken before the save, so the assistant and the local check both get the table as it was
    // when the check was asked for.
    const plan = writablePlan(state().plan);
    if (plan.hooks.length + plan.thrills.length === 0) {
      toast('hint', '先填几条再让助手检查');
      return;
    }
    await handOver('check', async () => {
      if (!(await isSaved())) return null;
      const materials = state().materials ?? (await loadMaterials());
      const { title, targetChapters, sections } = materials;
      const localIssues = checkPlan(plan, { targetChapters });
      return {
        prompt: buildPlanCheckPrompt({ title, targetChapters, sections, plan, localIssues }),
        stage: 'audit',
        clears: { check: null },
      };
    });
  }

  return {
    store,
    askToRewrite,
    open,
    close() {
      isOpen = false;
    },
    giveUp: () => keepUnsaved(place, undefined),
    reload,
    save,
    generate,
    checkWithAgent,
    probe,
    readNow: () => probe('manual'),
    cancelJob() {
      // Read before setJob(null), since its kind is needed afterwards to discard the right file.
      const { job } = state();
      setJob(null);
      set({ note: null });
      if (job) void discard(job.kind);
    },
    takeOffer() {
      const { offer } = state();
      if (!offer) return;
      adopt(offer.plan);
      void takeDue(offer.dueRaw);
    },
    // The file goes too, or the next open() would offer the same draft again.
    dropOffer() {
      set({ offer: null });
      void discard('generate');
    },
    toggleDue: (hookId: string) =>
      set({
        due: state().due.map((each) => (each.hookId === hookId ? { ...each, checked: !each.checked } : each)),
      }),
    dismissCheck: () => set({ check: null }),
    ...createPlanTable(store),
  };
}

interface Work {
  readonly prompt: string;
  readonly stage: 'plan' | 'audit';
  readonly mode?: 'infer';
  /** What the coming result makes void. */
  readonly clears: Partial<HookPlanState>;
}
