/** Drives the runs: one job after another in each story, and stories side by side. */

import { messageOf } from '../../common/errors';
import type { ModelRef } from '../../common/records/shared';
import { readWritingFile } from '../book/writing-file';
import { createTurns } from '../oneclick/turns';
import { cancelCloudRun, cloudRound } from './cloud-round';
import { shortPaths } from './folder';
import { localRound } from './local-round';
import type { ShortEngineContext, ShortEngineDeps, ShortNotice, Stopped } from './run-context';
import {
  canRerun,
  confirmCard,
  createRun,
  isActive,
  jobById,
  MOST_KNOWLEDGE_ENTRIES,
  markDone,
  nextJob,
  type PickedSeed,
  patchJob,
  pickSeed,
  reassemble,
  redoSeed,
  redraftCard,
  reopenJob,
  rewriteSection,
  type ShortPauseReason,
  type ShortRun,
  type ShortRunInput,
  touch,
} from './run-model';
import { clearRun, loadAllRuns, pauseRestored, saveRun } from './run-storage';
import { useShortStory } from './short-store';

const BUSY_RETRIES = 60;
const BUSY_RETRY_MS = 3000;

const ALREADY_ACTIVE = '这个短篇已经有一次创建在进行：先继续它，或者放弃它。';
const PAUSED = '你暂停了。点「继续」会接着做，这一轮没做完的会重新做。已有的文件改动会保留，继续前请先核对。';
const PAUSED_IN_CLOUD =
  '你暂停了。继续时会先接回已有的云端运行；已停止的步骤会重新执行。已有的文件改动会保留，继续前请先核对。';

const sleepFor = (ms: number) => new Promise<void>((done) => setTimeout(done, ms));

export type ShortEngine = ReturnType<typeof createShortEngine>;

export function createShortEngine(deps: ShortEngineDeps) {
  const { invoke, storage, now = Date.now, sleep = sleepFor } = deps;
  const { busyRetryMax = BUSY_RETRIES, busyRetryMs = BUSY_RETRY_MS } = deps;
  const turns = createTurns(deps);
  const driving = new Set<string>();
  /** Whose answers count: replaced when a run is begun, discarded or set back to an earlier job. */
  const claims = new Map<string, object>();
  /** The turn that somebody waits for. */
  const rounds = new Map<string, object>();
  /** Turns that are being stopped: until then no other one is begun for the story. */
  const stopping = new Map<string, Promise<void>>();
  let disposed = false;

  // ── the runs ──────────────────────────────────────────────────────────────────────────────────

  const runOf = (ws: string): ShortRun | null =>
    disposed ? null : (useShortStory.getState().runs[ws] ?? null);

  function commit(run: ShortRun): ShortRun {
    if (!disposed) {
      useShortStory.getState().setRun(run);
      saveRun(storage, run);
    }
    return run;
  }

  function update(ws: string, change: (run: ShortRun) => ShortRun): ShortRun | null {
    const run = runOf(ws);
    return run && commit(change(run));
  }

  function notify(run: ShortRun, tag: string, notice: Pick<ShortNotice, 'kind' | 'title' | 'body'>): void {
    const { workspaceId } = run;
    deps.notify?.({ key: `short:${workspaceId}:${tag}:${now()}`, workspaceId, ...notice });
  }
  const storyOf = ({ title }: ShortRun) => `《${title || '未命名'}》`;

  // ── what a job works with ─────────────────────────────────────────────────────────────────────

  function contextOf(ws: string): ShortEngineContext {
    const claim = claims.get(ws);
    const isCurrent = () => !disposed && claims.get(ws) === claim;
    const context: ShortEngineContext = {
      deps,
      now,
      get: (id) => (isCurrent() ? runOf(id) : null),
      commit: (run) => (isCurrent() ? commit(run) : run),
      update: (id, change) => (isCurrent() ? update(id, change) : null),
      read: (id, path) => readWritingFile(invoke, id, path),
      async agentRound(id, job, prompt, resultPath, options) {
        const token = {};
        rounds.set(id, token);
        const isOn = () => rounds.get(id) === token && context.get(id)?.state === 'running';
        const turn = { workspaceId: id, job, prompt, resultPath, ...options };
        const tools = { context, isOn, sleep };
        try {
          if (context.get(id)?.cloudModel) return await cloudRound(tools, turn);
          return await localRound({ ...tools, turns, busyRetryMax, busyRetryMs }, turn);
        } finally {
          if (rounds.get(id) === token) rounds.delete(id);
        }
      },
      pauseWith: (id, reason, message, resetJobId) =>
        isCurrent() ? pauseWith(id, reason, message, resetJobId) : { stop: true },
      finish(id, { id: jobId }, note) {
        const outcome = { status: 'done', finishedAt: now(), ...(note && { note }) } as const;
        const done = { ...outcome, retryNote: undefined, authorNote: undefined };
        context.update(id, (run) => patchJob(run, jobId, done, now()));
      },
    };
    return context;
  }

  function pauseWith(ws: string, reason: ShortPauseReason, message: string, resetJobId?: string): Stopped {
    const before = runOf(ws);
    if (!before) return { stop: true };
    const run = resetJobId ? reopenJob(before, resetJobId, now()) : before;
    if (before.state !== 'running') {
      // The author was faster: what they were told stands.
      commit(run);
      return { stop: true };
    }
    commit(touch(run, now(), { state: 'paused', pause: { reason, message } }));
    if (reason === 'error') notify(run, 'pause', { kind: 'err', title: '短篇暂停了', body: message });
    return { stop: true };
  }

  // ── driving ───────────────────────────────────────────────────────────────────────────────────

  function finalize(ws: string): void {
    const run = update(ws, (current) => markDone(current, now()));
    if (!run) return;
    const body = `${storyOf(run)}的正文、自检、修订和成稿都在 ${shortPaths(run.folder).root}。`;
    notify(run, 'done', { kind: 'ok', title: '短篇写完了', body });
  }

  /** Stops for the author where the run has come to something that is theirs to decide. */
  function stopsForReview(run: ShortRun): boolean {
    if (!run.reviewGate) return false;
    const seed = jobById(run, 'seed');
    const card = jobById(run, 'card');
    const isSeed = seed?.status === 'done' && !run.seedReviewed;
    const isCard = !run.reviewed && card && card.status !== 'pending' && card.status !== 'running';
    if (!isSeed && !isCard) return false;
    commit(touch(run, now(), { state: 'review' }));
    if (isSeed) {
      const body = `${storyOf(run)}的选题候选出好了，挑一个就开始写创作卡。`;
      notify(run, 'seedreview', { kind: 'hint', title: '短篇：请挑一个选题', body });
    } else {
      const body = `${storyOf(run)}的创作卡和 ${run.sectionCount} 节安排已经生成，确认后开始写正文。`;
      notify(run, 'review', { kind: 'hint', title: '短篇：请确认创作卡', body });
    }
    return true;
  }

  /** Does the next job; false when the run has come to a halt. */
  async function step(ws: string): Promise<boolean> {
    await stopping.get(ws);
    const run = runOf(ws);
    if (run?.state !== 'running' || stopsForReview(run)) return false;
    const job = nextJob(run);
    if (!job) {
      finalize(ws);
      return false;
    }
    const context = contextOf(ws);
    try {
      // The prompts of all jobs are large, and not needed for the first screen.
      const { runShortJob } = await import('./run-job');
      return (await runShortJob(context, ws, job)) === 'next';
    } catch (error) {
      context.pauseWith(ws, 'error', `出错了：${messageOf(error)}`);
      return false;
    }
  }

  async function drive(ws: string): Promise<void> {
    if (disposed || driving.has(ws)) return;
    driving.add(ws);
    try {
      while (await step(ws));
    } finally {
      driving.delete(ws);
    }
    // It may have been set going again while the last job was still ending.
    if (runOf(ws)?.state === 'running') void drive(ws);
  }

  /** Ends the turn in flight, given the run as it was. */
  function abort(run: ShortRun): Promise<void> {
    const { workspaceId, cloudRunId } = run;
    rounds.delete(workspaceId);
    const end = cloudRunId
      ? cancelCloudRun({ deps, update, now }, workspaceId, cloudRunId)
      : cancelChatTurn(run);
    const ended = end.finally(() => {
      if (stopping.get(workspaceId) === ended) stopping.delete(workspaceId);
    });
    stopping.set(workspaceId, ended);
    return ended;
  }

  async function cancelChatTurn(run: ShortRun): Promise<void> {
    const { chatId } = run;
    if (!chatId) return;
    // At once: nobody waits for what the core still has to say.
    turns.abort(chatId);
    if (nextJob(run)?.status !== 'running') return;
    await invoke('local-agent:chat-cancel', { chatId }).catch(() => undefined);
  }

  /** Sets a run going from an earlier job, where whatever is still under way no longer counts. */
  function goBack(ws: string, change: (run: ShortRun) => ShortRun): void {
    const before = runOf(ws);
    claims.set(ws, {});
    // The cloud's work on a later job is no answer to this one.
    update(ws, (run) => touch(change(run), now(), { cloudRunId: undefined }));
    if (before?.cloudRunId) void abort(before);
    void drive(ws);
  }

  const isDone = (run: ShortRun, id: string) => jobById(run, id)?.status === 'done';

  return {
    start(input: ShortRunInput): ShortRun {
      const { workspaceId } = input;
      if (isActive(runOf(workspaceId))) throw new Error(ALREADY_ACTIVE);
      claims.set(workspaceId, {});
      const run = commit(createRun(input, now()));
      void drive(workspaceId);
      return run;
    },

    /** `rerun`: the turn that a restart interrupted is asked for again, whatever its file holds. */
    resume(ws: string, rerun = false): void {
      const run = runOf(ws);
      if (run?.state !== 'paused') return;
      const again = rerun && canRerun(run) ? reopenJob(run, nextJob(run)!.id, now()) : run;
      commit(touch(again, now(), { state: 'running', pause: undefined }));
      void drive(ws);
    },

    async pause(ws: string): Promise<void> {
      const run = runOf(ws);
      if (run?.state !== 'running') return;
      const job = nextJob(run);
      const isInFlight = !run.cloudModel && rounds.has(ws) && job?.status === 'running';
      const reset = isInFlight ? reopenJob(run, job.id, now()) : run;
      const message = run.cloudModel ? PAUSED_IN_CLOUD : PAUSED;
      commit(touch(reset, now(), { state: 'paused', pause: { reason: 'user', message } }));
      await abort(run);
    },

    confirm(ws: string): void {
      if (runOf(ws)?.state !== 'review') return;
      update(ws, (run) => confirmCard(run, now()));
      void drive(ws);
    },

    pickSeed(ws: string, picked: PickedSeed): void {
      const run = runOf(ws);
      if (run?.state !== 'review' || run.seedReviewed) return;
      update(ws, (current) => pickSeed(current, picked, now()));
      void drive(ws);
    },

    reseed(ws: string): void {
      const run = runOf(ws);
      if (!run || run.state === 'running' || run.seedReviewed || !jobById(run, 'seed')) return;
      goBack(ws, (current) => redoSeed(current, now()));
    },

    adoptTitle(ws: string, title: string): void {
      const name = title.trim().slice(0, 60);
      if (name) update(ws, (run) => touch(run, now(), { title: name }));
    },

    /** Without `entryIds` every step recalls its knowledge by itself again. */
    setKnowledge(
      ws: string,
      { off, entryIds }: { readonly off?: boolean; readonly entryIds?: readonly string[] },
    ): void {
      const ids = entryIds && [...new Set(entryIds)].slice(0, MOST_KNOWLEDGE_ENTRIES);
      update(ws, (run) => {
        const knowledge = { off: off ?? run.knowledge.off, ...(ids && { entryIds: ids }) };
        return touch(run, now(), { knowledge });
      });
    },

    setWriteModel(ws: string, model: ModelRef | null): void {
      update(ws, (run) => touch(run, now(), { writeModel: model ?? undefined }));
    },

    setCloudModel(ws: string, cloudModel: string): void {
      update(ws, (run) => touch(run, now(), { cloudModel }));
    },

    redoCard(ws: string, note: string): void {
      const run = runOf(ws);
      if (run?.state === 'review' || run?.state === 'paused') {
        goBack(ws, (current) => redraftCard(current, note, now()));
      }
    },

    rewrite(ws: string, section: number, note = ''): void {
      const run = runOf(ws);
      if (!run || run.state === 'running' || !isDone(run, `write:${section}`)) return;
      goBack(ws, (current) => rewriteSection(current, section, now(), note));
    },

    reassemble(ws: string): void {
      const run = runOf(ws);
      if (!run || run.state === 'running' || !isDone(run, 'assemble')) return;
      goBack(ws, (current) => reassemble(current, now()));
    },

    /** Files that are written stay. */
    async discard(ws: string): Promise<void> {
      const run = runOf(ws);
      if (!run) return;
      claims.set(ws, {});
      useShortStory.getState().removeRun(ws);
      clearRun(storage, ws);
      await abort(run);
    },

    /** Brings back the runs of earlier starts; one that was at work waits for its author. */
    hydrate(): void {
      for (const run of loadAllRuns(storage)) commit(pauseRestored(run, now()));
    },

    dispose(): void {
      disposed = true;
      turns.dispose();
    },
  };
}
