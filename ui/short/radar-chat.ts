/** Runs the topic radar as one turn of a chat of its own; its answer is the whole result. */

import { type AgentChatMessage, answerOf } from '../../common/agent/chats';
import { loadBookProfile } from '../book/book-profile';
import { runWhenFree } from '../oneclick/agent-round';
import { stageModel } from '../oneclick/stage-model';
import { createTurns } from '../oneclick/turns';
import { loadGlobalRoutes } from '../state/model-routes';
import { BACKGROUND, type Invoke, invoke as invokeCore, type On, on as onPush } from '../state/request';
import { timeOfDay } from '../state/time';

/**
 * Passed to `runWhenFree` with the pause below; twenty pauses of 2000 ms come to 40 seconds.
 */
const BUSY_RETRIES = 20;
const BUSY_RETRY_MS = 2000;
/**
 * Reads of the chat before the answer counts as missing. There are three pauses of 250 ms between
 * four reads, so the wait is 750 ms plus the calls themselves.
 */
const READS = 4;
const READ_AGAIN_MS = 250;

const sleep = (ms: number): Promise<void> => new Promise((done) => setTimeout(done, ms));

type Said = Pick<AgentChatMessage, 'role' | 'content' | 'meta_json'>;

/** The last answer that holds an object; a closing remark may follow it. */
export function pickRadarReply(messages: readonly Said[]): string | null {
  const answers = messages
    .filter(({ role }) => role === 'assistant')
    .map((message) => answerOf(message).trim())
    .filter((answer) => answer !== '');
  // With `{"candidates": …}` followed by `写好了`, the first is chosen although it is not the last.
  // If no answer has a brace, the last one is returned for the caller to judge; null means that
  // there was no answer with text.
  return answers.findLast((answer) => answer.includes('{')) ?? answers.at(-1) ?? null;
}

/**
 * Local time, without the year. `getMonth` counts from 0, hence the added 1: March 5 starts with
 * `3/5`.
 */
const stamp = (date: Date): string => `${date.getMonth() + 1}/${date.getDate()} ${timeOfDay(date)}`;

/**
 * Without a book title that part drops out together with its separator.
 */
function chatTitle(workspaceId: string, date: Date): string {
  const { title } = loadBookProfile(workspaceId);
  return ['短篇选题雷达', ...(title ? [`《${title}》`] : []), stamp(date)].join(' · ');
}

interface RadarChat {
  readonly workspaceId: string;
  readonly prompt: string;
  readonly onChatId?: (chatId: string) => void;
  /** Receives the way to stop the run. */
  readonly onCancel?: (cancel: () => void) => void;
  readonly isCancelled?: () => boolean;
}

interface RadarServices {
  readonly invoke: Invoke;
  readonly on: On;
  readonly sleep: (ms: number) => Promise<void>;
  readonly now: () => Date;
}

/**
 * The defaults, which a caller can replace one at a time, for instance to run without real pauses
 * or a real clock.
 */
const SERVICES: RadarServices = { invoke: invokeCore, on: onPush, sleep, now: () => new Date() };

/**
 * Picks the model, creates and names a chat, sends the prompt when the assistant is free, then
 * reads the answer from the stored messages. It rejects when the run is stopped, fails or leaves
 * no answer.
 */
export async function runShortRadarChat(
  { workspaceId, prompt, onChatId, onCancel, isCancelled }: RadarChat,
  services: Partial<RadarServices> = {},
): Promise<{ readonly chatId: string; readonly reply: string }> {
  const { invoke, on, sleep: pause, now } = { ...SERVICES, ...services };
  const routes = { invoke, loadProfile: loadBookProfile, globalRoutes: loadGlobalRoutes };
  const model = await stageModel(routes, workspaceId, 'radar');
  const { id: chatId } = await invoke('local-agent:chat-create', { workspaceId, model });
  // Reported before the naming and the run, so the caller knows the chat even if a later step
  // fails.
  onChatId?.(chatId);
  const title = chatTitle(workspaceId, now());
  // The title is only for display, so a failed rename doesn't end the run.
  await invoke('local-agent:chat-rename', { chatId, title }).catch(() => undefined);

  const turns = createTurns({ invoke, on });
  let stopped = false;
  // Two ways to stop: the function handed out through `onCancel`, and the caller's own flag, asked
  // anew each time.
  const isStopped = () => stopped || isCancelled?.() === true;
  // Handed out after `turns` exists, because stopping uses it. The flag is set first, so whatever
  // the abort sets off already finds the run stopped; the request to the core is not waited for,
  // and its failure is ignored.
  onCancel?.(() => {
    stopped = true;
    turns.abort(chatId);
    void invoke('local-agent:chat-cancel', { chatId }).catch(() => undefined);
  });

  async function readReply() {
    for (let reads = 1; ; reads += 1) {
      // A failed read is treated like an empty chat and uses up one of the four tries.
      const messages = await invoke('local-agent:chat-messages', { chatId }, BACKGROUND).catch(() => []);
      const reply = pickRadarReply(messages);
      if (reply) return reply;
      // Checked before the pause, so the last read is not followed by a useless wait.
      if (reads === READS) throw new Error('助手回复为空：没有拿到选题');
      await pause(READ_AGAIN_MS);
    }
  }

  try {
    const patience = { busyRetryMax: BUSY_RETRIES, busyRetryMs: BUSY_RETRY_MS };
    const isOn = () => !isStopped();
    const end = await runWhenFree(
      { invoke, turns, isOn, sleep: pause, ...patience },
      { chatId, text: prompt, model },
    );
    // Comes before the check of `ok`, so that a run the author stopped is reported as stopped and
    // not as a failure.
    if (!end || end.cancelled || isStopped()) throw new Error('已停止');
    if (!end.ok) throw new Error(end.message || '助手执行失败');
    // The `await` inside the `try` keeps `turns` from being disposed until the answer has been
    // read.
    return { chatId, reply: await readReply() };
  } finally {
    turns.dispose();
  }
}
