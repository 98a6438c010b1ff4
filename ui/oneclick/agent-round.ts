/** One piece of work for the assistant: a prompt in the run's own chat, and the file that comes of it. */

import { codeOf, messageOf } from '../../common/errors';
import type { ModelRef } from '../../common/records/shared';
import { toChatModels } from '../shell/chat-models';
import {
  isRouteAvailable,
  type RouteStage,
  resolveRoute,
  waitForServerRecommended,
} from '../shell/model-routes';
import type { RoundOptions, RoundResult, RunContext, Stopped } from './run-context';
import {
  hashText,
  type OneClickJob,
  patchJob,
  resetJob,
  runChatTitle,
  touch,
  wasInFlight,
} from './run-model';
import type { TurnOutcome, Turns } from './turns';

const STOPPED: Stopped = { stop: true };
const BACKGROUND = { background: true };
const CHAT_DELETED = '这次一键成书用的对话被删掉了。点「继续」会新建一个对话接着做。';

interface RoundTools {
  readonly context: RunContext;
  readonly turns: Turns;
  /** Whether anybody still waits for the round: the run goes on, and was not paused meanwhile. */
  isOn(): boolean;
  readonly busyRetryMax: number;
  readonly busyRetryMs: number;
}

interface Round extends RoundOptions {
  readonly workspaceId: string;
  readonly job: OneClickJob;
  readonly prompt: string;
  readonly resultPath: string;
}

/** The run's own model, else the stage's; none when neither can be used, and then the chat's serves. */
async function pickModel({ deps, get }: RunContext, workspaceId: string, stage: RouteStage) {
  await waitForServerRecommended();
  const fixed = get(workspaceId)?.model;
  const { modelRoutes } = deps.loadProfile(workspaceId);
  const wanted = [fixed, resolveRoute(stage, modelRoutes, deps.globalRoutes?.())?.ref];
  if (wanted.every((ref) => !ref)) return null;
  const view = await deps.invoke('local-agent:providers', undefined, BACKGROUND).catch(() => null);
  const usable = toChatModels(view?.providers).map(({ ref }) => ref);
  return wanted.find((ref) => ref && isRouteAvailable(ref, usable)) ?? null;
}

/** One chat carries the whole run, so that the author can read every prompt and answer. */
async function ensureChat(context: RunContext, workspaceId: string, model: ModelRef | null) {
  const { deps, get, update, now } = context;
  const run = get(workspaceId);
  if (!run || run.chatId) return run?.chatId ?? null;
  const { id } = await deps.invoke('local-agent:chat-create', { workspaceId, model });
  await deps
    .invoke('local-agent:chat-rename', { chatId: id, title: runChatTitle(run) })
    .catch(() => undefined);
  update(workspaceId, (current) => touch(current, now(), { chatId: id }));
  return id;
}

/** Sends the prompt as soon as the book's assistant is free; null when the run was stopped meanwhile. */
async function runTurn(
  { context, turns, isOn, busyRetryMax, busyRetryMs }: RoundTools,
  { prompt }: Round,
  chatId: string,
  model: ModelRef | null,
  /** Told before the assistant may write, and again when it was not let. */
  onTurn: (begins: boolean) => void,
): Promise<TurnOutcome | null> {
  const { invoke } = context.deps;
  for (let retries = 0; ; retries += 1) {
    if (!isOn()) return null;
    onTurn(true);
    try {
      return await turns.run(chatId, () =>
        invoke('local-agent:chat-send', { chatId, text: prompt, model, fresh: true }),
      );
    } catch (error) {
      onTurn(false);
      if (codeOf(error) !== 'AGENT_BUSY' || retries >= busyRetryMax) throw error;
    }
    await context.sleep(busyRetryMs);
  }
}

export async function agentRound(tools: RoundTools, round: Round): Promise<RoundResult | Stopped> {
  const { context, turns, isOn } = tools;
  const { workspaceId, job, resultPath, stage = 'plan', allowUnchanged = false } = round;
  const { get, update, now } = context;
  const read = () => context.read(workspaceId, resultPath);
  const pause = (message: string, reset = false) =>
    context.pauseWith(workspaceId, 'error', message, reset ? job.id : undefined);

  const run = get(workspaceId);
  const known = run?.jobs.find(({ id }) => id === job.id);
  const begun = known && wasInFlight(known) ? known : null;
  if (begun && run?.chatId) await turns.idle(run.chatId);
  const before = await read();
  const beforeHash = before === null ? null : hashText(before);
  if (!isOn()) return STOPPED;
  // What the assistant, or the author, has finished since counts; nobody is asked again.
  if (begun && before?.trim() && beforeHash !== begun.preHash) return { text: before };

  // Until the assistant has begun, whatever is new in the file is the author's.
  const untouched = beforeHash ?? hashText('');
  const left = (leftHash: string | undefined) =>
    update(workspaceId, (current) => patchJob(current, job.id, { leftHash }, now()));
  update(workspaceId, (current) => {
    const attempts = (known?.attempts ?? job.attempts) + 1;
    const patch = { status: 'running', preHash: beforeHash, startedAt: now(), attempts } as const;
    return patchJob(current, job.id, { ...patch, leftHash: untouched }, now());
  });
  const model = await pickModel(context, workspaceId, stage);
  let chatId: string | null;
  try {
    chatId = await ensureChat(context, workspaceId, model);
  } catch (error) {
    return isOn() ? pause(`没能创建这次一键成书用的对话：${messageOf(error)}`, true) : STOPPED;
  }
  if (!isOn() || !chatId) {
    update(workspaceId, (current) => resetJob(current, job.id, now()));
    return STOPPED;
  }

  let outcome: TurnOutcome | null;
  try {
    outcome = await runTurn(tools, round, chatId, model, (begins) => left(begins ? undefined : untouched));
  } catch (error) {
    if (!isOn()) return STOPPED;
    if (codeOf(error) !== 'NOT_FOUND') return pause(messageOf(error), true);
    update(workspaceId, (current) => touch(current, now(), { chatId: null }));
    return pause(CHAT_DELETED, true);
  }
  if (!outcome || !isOn()) return STOPPED;

  const { ok, cancelled, message, changedFiles } = outcome;
  const after = await read();
  const leftHash = after === null ? undefined : hashText(after);
  left(leftHash);
  const changed = changedFiles.length > 0 ? ` 本轮已修改 ${changedFiles.join('、')}，请先核对文件改动。` : '';
  if (cancelled) {
    const stopped = `你停止了这一轮。点「继续」会重新做这一步。${changed}`;
    return context.pauseWith(workspaceId, 'stopped', stopped, job.id);
  }
  if (!ok) return pause(message + changed, true);

  // From here on the job keeps its fingerprint: a file that the author mends by hand is taken as it is.
  if (!after?.trim()) return pause(`助手没有把产物写进 ${resultPath}。点「继续」会让它重做这一步。`);
  const unchanged = leftHash === beforeHash;
  if (unchanged && !allowUnchanged && !changedFiles.includes(resultPath)) {
    return pause(`助手没有更新 ${resultPath}（文件内容没有变化）。点「继续」会让它重做这一步。`);
  }
  return { text: after, unchanged };
}
