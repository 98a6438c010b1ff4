/** One turn of this computer's assistant, in the chat that belongs to the run. */

import { codeOf, messageOf } from '../../common/errors';
import type { ModelRef } from '../../common/records/shared';
import type { TurnOutcome as TurnEnd, Turns } from '../oneclick/turns';
import { toChatModels } from '../shell/chat-models';
import {
  isRouteAvailable,
  type RouteStage,
  resolveRoute,
  waitForServerRecommended,
} from '../shell/model-routes';
import type { ShortEngineContext, Stopped, Turn, TurnOutcome, TurnTools } from './run-context';
import { hashText, patchJob, reopenJob, touch, wasInFlight } from './run-model';

const STOPPED: Stopped = { stop: true };
const CHAT_DELETED = '这次短篇用的对话被删掉了。点「继续」会新建一个对话接着做。';

interface LocalTools extends TurnTools {
  readonly turns: Turns;
  readonly busyRetryMax: number;
  readonly busyRetryMs: number;
}

/** The stage's model where it can be used, else the computer's own choice. */
async function pickModel(
  { deps }: ShortEngineContext,
  workspaceId: string,
  stage: RouteStage = 'plan',
): Promise<ModelRef | null> {
  await waitForServerRecommended();
  const route = resolveRoute(stage, deps.loadProfile(workspaceId).modelRoutes, deps.globalRoutes?.());
  const view = await deps.invoke('local-agent:providers', undefined, { background: true }).catch(() => null);
  const usable = toChatModels(view?.providers).map(({ ref }) => ref);
  if (route && isRouteAvailable(route.ref, usable)) return route.ref;
  return view?.defaultModel ?? null;
}

/** One chat carries the whole run, so that the author can read every prompt and answer. */
async function ensureChat(
  { deps, get, update, now }: ShortEngineContext,
  workspaceId: string,
  model: ModelRef | null,
): Promise<string | null> {
  const run = get(workspaceId);
  if (!run || run.chatId) return run?.chatId ?? null;
  const { id } = await deps.invoke('local-agent:chat-create', { workspaceId, model });
  const title = `短篇 · 《${run.title || '未命名'}》`;
  await deps.invoke('local-agent:chat-rename', { chatId: id, title }).catch(() => undefined);
  update(workspaceId, (current) => touch(current, now(), { chatId: id }));
  return id;
}

/** Sends the prompt as soon as the workspace's assistant is free; null when the run was stopped meanwhile. */
async function runTurn(
  { context, turns, isOn, sleep, busyRetryMax, busyRetryMs }: LocalTools,
  text: string,
  chatId: string,
  model: ModelRef | null,
): Promise<TurnEnd | null> {
  const { invoke } = context.deps;
  for (let retries = 0; ; retries += 1) {
    if (!isOn()) return null;
    try {
      return await turns.run(chatId, () =>
        invoke('local-agent:chat-send', { chatId, text, model, fresh: true }),
      );
    } catch (error) {
      if (codeOf(error) !== 'AGENT_BUSY' || retries >= busyRetryMax) throw error;
    }
    await sleep(busyRetryMs);
  }
}

export async function localRound(tools: LocalTools, turn: Turn): Promise<TurnOutcome> {
  const { context, turns, isOn } = tools;
  const { workspaceId, job, prompt, resultPath, stage, allowUnchanged = false } = turn;
  const { get, update, now } = context;
  const read = () => context.read(workspaceId, resultPath);
  const pause = (message: string, reset = false) =>
    context.pauseWith(workspaceId, 'error', message, reset ? job.id : undefined);

  const begun = wasInFlight(job);
  const known = get(workspaceId)?.chatId;
  // A turn can outlive the window that began it: its file is whole only when it has ended.
  if (begun && known) await turns.idle(known);
  const before = await read();
  const beforeHash = before === null ? null : hashText(before);
  if (!isOn()) return STOPPED;
  // What the assistant, or the author, has finished since counts; nobody is asked again.
  if (begun && before?.trim() && beforeHash !== job.preHash) {
    return { text: before, unchanged: false, resumed: true };
  }

  update(workspaceId, (run) => {
    const attempts = (run.jobs.find(({ id }) => id === job.id)?.attempts ?? 0) + 1;
    return patchJob(
      run,
      job.id,
      { status: 'running', preHash: beforeHash, startedAt: now(), attempts },
      now(),
    );
  });
  const model = turn.model ?? get(workspaceId)?.writeModel ?? (await pickModel(context, workspaceId, stage));
  let chatId: string | null;
  try {
    chatId = await ensureChat(context, workspaceId, model);
  } catch (error) {
    return isOn() ? pause(`没能创建这次短篇用的对话：${messageOf(error)}`, true) : STOPPED;
  }
  if (!isOn() || !chatId) {
    update(workspaceId, (run) => reopenJob(run, job.id, now()));
    return STOPPED;
  }

  let end: TurnEnd | null;
  try {
    end = await runTurn(tools, prompt, chatId, model);
  } catch (error) {
    if (!isOn()) return STOPPED;
    if (codeOf(error) !== 'NOT_FOUND') return pause(messageOf(error), true);
    update(workspaceId, (run) => touch(run, now(), { chatId: null }));
    return pause(CHAT_DELETED, true);
  }
  if (!end || !isOn()) return STOPPED;

  const { ok, cancelled, message, changedFiles } = end;
  const changed = changedFiles.length > 0 ? ` 本轮已修改 ${changedFiles.join('、')}，请先核对文件改动。` : '';
  if (cancelled) {
    const stopped = `你停止了这一轮。点「继续」会重新做这一步。${changed}`;
    return context.pauseWith(workspaceId, 'stopped', stopped, job.id);
  }
  if (!ok) return pause(message + changed, true);

  // From here on the job keeps its fingerprint: a file that the author mends by hand is taken as it is.
  const after = await read();
  if (!after?.trim()) return pause(`助手没有把产物写进 ${resultPath}。点「继续」会让它重做这一步。`);
  const unchanged = hashText(after) === beforeHash;
  if (unchanged && !allowUnchanged && !changedFiles.includes(resultPath)) {
    return pause(`助手没有更新 ${resultPath}（文件内容没有变化）。点「继续」会让它重做这一步。`);
  }
  return { text: after, unchanged };
}
