/** Drives the runs: one job after another in each book, and books side by side. */

import { messageOf } from '../../common/errors';
import { findProtagonist, parseGrowthLadder } from '../book/growth-ladder';
import { LADDER_PATH } from '../book/layout';
import { readWritingFile } from '../book/writing-file';
import { localDay } from '../shell/time';
import { agentRound } from './agent-round';
import { useOneClick } from './one-click-store';
import { patientReads } from './patient-reads';
import type { JobOutcome, OneClickDeps, RunContext, RunNotice, RunOrigin, Stopped } from './run-context';
import { redoLadder } from './run-jobs';
import {
  isActive,
  lastOf,
  modeOf,
  nextJob,
  type OneClickJob,
  type OneClickRun,
  type PauseReason,
  patchJob,
  resetJob,
  touch,
  wasInFlight,
} from './run-model';
import { clearRun, loadAllRuns, pauseRestored, saveRun } from './run-storage';
import type { BackfillStart, BatchStart, OneClickStart, RunStarter } from './starters';
import { createTurns } from './turns';

const BUSY_RETRIES = 60;
const BUSY_RETRY_MS = 3000;

const PAUSED_BY_USER =
  '你暂停了。点「继续」会接着做，这一轮没做完的会重新做。已有的文件改动会保留，继续前请先核对。';
const NO_PROTAGONIST = '阶梯里没有找到主角：二期的成长约束不会启用';

const sleepFor = (ms: number) => new Promise<void>((done) => setTimeout(done, ms));

const isGrowth = ({ kind }: OneClickJob) => kind === 'growth-batch' || kind === 'growth-apply';

function doneNotice(run: OneClickRun, book: string): Pick<RunNotice, 'title' | 'body'> {
  const { batch, jobs } = run;
  if (modeOf(run) === 'batch' && batch) {
    const chapters = `第 ${batch.from}–${lastOf(batch)} 章`;
    return {
      title: '按批连写完成',
      body: `${book}${chapters}写好并结算了。去「逐章写作」看看，或者再连写一批。`,
    };
  }
  if (modeOf(run) === 'backfill') {
    return { title: '存量书接入完成', body: `${book}的成长阶梯已经接入。去「逐章写作」继续。` };
  }
  const hasPlan = jobs.some(({ kind, status }) => kind === 'hook-plan' && status === 'done');
  const plan = hasPlan ? '伏笔与爽点计划也排好了（在「伏笔台账 → 开写计划」里看、改）。' : '';
  return {
    title: '一键成书完成',
    body: `${book}的立项全套已经生成，第一章写进了正文。${plan}去「逐章写作」继续。`,
  };
}

export type OneClickEngine = ReturnType<typeof createOneClickEngine>;

export function createOneClickEngine(deps: OneClickDeps) {
  const { invoke, storage, now = Date.now, today = () => localDay(), sleep = sleepFor } = deps;
  const { busyRetryMax = BUSY_RETRIES, busyRetryMs = BUSY_RETRY_MS } = deps;
  const turns = createTurns(deps);
  const driven = new Set<string>();
  /** Whose answers count: replaced when a run is begun, discarded or made anew from an earlier job. */
  const claims = new Map<string, object>();
  /** The agent round that somebody waits for. */
  const rounds = new Map<string, object>();
  let disposed = false;

  // ── the runs ──────────────────────────────────────────────────────────────────────────────────

  const runOf = (ws: string): OneClickRun | null =>
    disposed ? null : (useOneClick.getState().runs[ws] ?? null);

  function commit(run: OneClickRun): OneClickRun {
    if (!disposed) {
      useOneClick.getState().setRun(run);
      saveRun(storage, run);
    }
    return run;
  }

  function update(ws: string, change: (run: OneClickRun) => OneClickRun): OneClickRun | null {
    const run = runOf(ws);
    return run && commit(change(run));
  }

  /** Sets the run going again; whoever is still at work for it goes on afterwards. */
  function goOn(ws: string, patch: Partial<OneClickRun> = {}): void {
    update(ws, ({ pause: _, ...run }) => touch(run, now(), { ...patch, state: 'running' }));
    void drive(ws);
  }

  function notify(run: OneClickRun, tag: string, notice: Pick<RunNotice, 'kind' | 'title' | 'body'>): void {
    const { workspaceId } = run;
    deps.notify?.({ key: `oc:${workspaceId}:${tag}:${now()}`, workspaceId, ...notice });
  }
  const bookOf = ({ bookTitle }: OneClickRun) => `《${bookTitle || '未命名'}》`;

  // ── what a job works with ─────────────────────────────────────────────────────────────────────

  function contextOf(ws: string): RunContext {
    const claim = claims.get(ws);
    const isCurrent = () => !disposed && claims.get(ws) === claim;
    const isWanted = () => isCurrent() && runOf(ws)?.state === 'running';
    const context: RunContext = {
      deps: { ...deps, invoke: patientReads(invoke, sleep, isWanted) },
      now,
      today,
      sleep,
      get: (id) => (isCurrent() ? runOf(id) : null),
      commit: (run) => (isCurrent() ? commit(run) : run),
      update: (id, change) => (isCurrent() ? update(id, change) : null),
      read: (id, path) => readWritingFile(invoke, id, path),
      async agentRound(id, job, prompt, resultPath, options) {
        const token = {};
        rounds.set(id, token);
        const isOn = () => rounds.get(id) === token && context.get(id)?.state === 'running';
        const tools = { context, turns, isOn, busyRetryMax, busyRetryMs };
        try {
          return await agentRound(tools, { workspaceId: id, job, prompt, resultPath, ...options });
        } finally {
          if (rounds.get(id) === token) rounds.delete(id);
        }
      },
      pauseWith: (id, reason, message, resetJobId) =>
        isCurrent() ? pauseWith(id, reason, message, resetJobId) : { stop: true },
      finish(id, { id: jobId }, note) {
        const patch = { status: 'done', finishedAt: now(), ...(note ? { note } : {}) } as const;
        context.update(id, (run) => patchJob(run, jobId, patch, now()));
      },
    };
    return context;
  }

  function pauseWith(ws: string, reason: PauseReason, message: string, resetJobId?: string): Stopped {
    const before = runOf(ws);
    if (!before) return { stop: true };
    const run = resetJobId ? resetJob(before, resetJobId, now()) : before;
    if (before.state !== 'running') {
      // The author was faster: what they were told stands.
      commit(run);
      return { stop: true };
    }
    commit(touch(run, now(), { state: 'paused', pause: { reason, message } }));
    if (reason === 'error') {
      const title = modeOf(run) === 'batch' ? '按批连写暂停了' : '一键成书暂停了';
      notify(run, 'pause', { kind: 'err', title, body: message });
    } else if (reason === 'gate') {
      notify(run, 'gate', { kind: 'hint', title: '按批连写停下来等你看一下', body: message });
    }
    return { stop: true };
  }

  // ── driving ───────────────────────────────────────────────────────────────────────────────────

  function finalize(ws: string): void {
    const run = update(ws, ({ pause: _, ...rest }) =>
      touch(rest, now(), { state: 'done', finishedAt: now() }),
    );
    if (run) notify(run, 'done', { kind: 'ok', ...doneNotice(run, bookOf(run)) });
  }

  function stopForReview(ws: string): void {
    const run = update(ws, (current) => touch(current, now(), { state: 'review' }));
    if (!run) return;
    const body = `${bookOf(run)}的锚点卡和成长阶梯已经生成，确认后继续往下做`;
    notify(run, 'review', { kind: 'hint', title: '一键成书：请确认成长阶梯', body });
  }

  /** Growth is recorded for the protagonist; without one there is nothing to record. */
  async function skipsGrowth(ws: string, context: RunContext): Promise<boolean> {
    const ladder = parseGrowthLadder((await context.read(ws, LADDER_PATH)) ?? '');
    if (ladder && findProtagonist(ladder)) return false;
    context.update(ws, (run) => {
      const jobs = run.jobs.map(
        (job): OneClickJob => (isGrowth(job) ? { ...job, status: 'skipped', note: NO_PROTAGONIST } : job),
      );
      return touch(run, now(), { jobs });
    });
    return true;
  }

  /** Does the next job; false when the run has come to a halt. */
  async function step(ws: string): Promise<boolean> {
    const run = runOf(ws);
    if (run?.state !== 'running') return false;
    const job = nextJob(run);
    if (!job) {
      finalize(ws);
      return false;
    }
    const context = contextOf(ws);
    try {
      if (modeOf(run) === 'backfill' && isGrowth(job) && (await skipsGrowth(ws, context))) return true;
      if (job.id === 'ladder-kb' && run.reviewGate && !run.reviewed) {
        stopForReview(ws);
        return false;
      }
      // The prompts of all jobs are large, and not needed for the first screen.
      const { runJob } = await import('./run-job');
      const outcome: JobOutcome = await runJob(context, ws, job);
      return outcome === 'next';
    } catch (error) {
      context.pauseWith(ws, 'error', `出错了：${messageOf(error)}`);
      return false;
    }
  }

  async function drive(ws: string): Promise<void> {
    if (disposed || driven.has(ws)) return;
    driven.add(ws);
    try {
      while (await step(ws));
    } finally {
      driven.delete(ws);
    }
    // It may have been set going again while the last job was still ending.
    if (runOf(ws)?.state === 'running') void drive(ws);
  }

  /** Stops the turn in flight. */
  async function abort({ workspaceId, chatId, jobs }: OneClickRun): Promise<void> {
    rounds.delete(workspaceId);
    if (!chatId || nextJob({ jobs })?.status !== 'running') return;
    // At once: the author may go on before the core has answered, and the next round must not be ended too.
    turns.abort(chatId);
    await invoke('local-agent:chat-cancel', { chatId }).catch(() => undefined);
  }

  // ── beginning ─────────────────────────────────────────────────────────────────────────────────

  const starter: RunStarter = {
    deps,
    now,
    hasActive: (ws) => isActive(runOf(ws)),
    begin(run) {
      claims.set(run.workspaceId, {});
      commit(run);
      void drive(run.workspaceId);
      return run;
    },
  };
  const starters = () => import('./starters');

  return {
    start: async (input: OneClickStart, origin?: RunOrigin) =>
      (await starters()).startOneClick(starter, input, origin),
    startBackfill: async (input: BackfillStart, origin?: RunOrigin) =>
      (await starters()).startBackfill(starter, input, origin),
    startBatch: async (input: BatchStart, origin?: RunOrigin) =>
      (await starters()).startBatch(starter, input, origin),

    /** `rerun`: the round that a restart interrupted is asked for again, whatever its file holds. */
    resume(ws: string, rerun = false): void {
      const run = runOf(ws);
      if (run?.state !== 'paused') return;
      const job = nextJob(run);
      const isAgain = rerun && run.pause?.reason === 'restart' && job && wasInFlight(job);
      goOn(ws, isAgain ? { jobs: resetJob(run, job.id, now()).jobs } : {});
    },

    async pause(ws: string): Promise<void> {
      const run = runOf(ws);
      if (run?.state !== 'running') return;
      const job = nextJob(run);
      const isInFlight = rounds.has(ws) && job?.status === 'running';
      const reset = isInFlight ? resetJob(run, job.id, now()) : run;
      commit(touch(reset, now(), { state: 'paused', pause: { reason: 'user', message: PAUSED_BY_USER } }));
      await abort(run);
    },

    confirm(ws: string): void {
      if (runOf(ws)?.state === 'review') goOn(ws, { reviewed: true });
    },

    redo(ws: string, note: string): void {
      const run = runOf(ws);
      if (run?.state !== 'review' && run?.state !== 'paused') return;
      claims.set(ws, {});
      commit(redoLadder(run, note, now()));
      void drive(ws);
    },

    setBackfillSkip(ws: string, chapters: readonly number[]): void {
      const run = runOf(ws);
      if (run?.state !== 'review' || modeOf(run) !== 'backfill' || !run.backfill) return;
      const skip = [...new Set(chapters)].sort((a, b) => a - b);
      commit(touch(run, now(), { backfill: { ...run.backfill, skip } }));
    },

    async skipJob(ws: string): Promise<void> {
      const run = runOf(ws);
      const job = run?.state === 'paused' ? nextJob(run) : null;
      if (!run || !job) return;
      if (job.kind === 'step' && job.stepKey) {
        const { planId, bookTitle } = run;
        const title = bookTitle ? { title: bookTitle } : {};
        try {
          await invoke('knowledge:plan-advance', { id: planId, step: job.stepKey, product: '', ...title });
        } catch (error) {
          const message = `没能在规划记录里跳过这一步：${messageOf(error)}`;
          update(ws, (current) =>
            current.state === 'paused'
              ? touch(current, now(), { pause: { reason: 'error', message } })
              : current,
          );
          return;
        }
      }
      // The author may have gone on, or away, while the service answered.
      const current = runOf(ws);
      if (current?.state !== 'paused' || nextJob(current)?.id !== job.id) return;
      // What is skipped is the wait for the chapter before; this one is planned all the same.
      const waives = current.pause?.reason === 'gate' && job.previous === 'awaited';
      const patch: Partial<OneClickJob> = waives
        ? { previous: 'waived' }
        : { status: 'skipped', finishedAt: now(), note: '你选择跳过' };
      goOn(ws, { jobs: patchJob(current, job.id, patch, now()).jobs });
    },

    /** Files that are written stay, and so does the service's plan. */
    async discard(ws: string): Promise<void> {
      const run = runOf(ws);
      if (!run) return;
      claims.set(ws, {});
      useOneClick.getState().removeRun(ws);
      clearRun(storage, ws);
      await abort(run);
    },

    /** Brings back the runs of earlier starts; each waits for its author. */
    hydrate(): void {
      for (const run of loadAllRuns(storage)) commit(pauseRestored(run, now()));
    },

    dispose(): void {
      disposed = true;
      turns.dispose();
    },
  };
}
