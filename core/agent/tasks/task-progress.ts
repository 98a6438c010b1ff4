import type { AgentEvent } from '../../../common/agent/events';
import { ANSWERING, THINKING, toolProgress, WAITING_FOR_MORE } from '../../../common/agent/live';
import { netEventText } from '../../../common/agent/net-state';
import { messageOf } from '../../../common/errors';
import { ApiError } from '../../net/api-session';
import { toolTarget } from '../driver/book-paths';
import type { LocalAgentDeps } from '../turn/agent-deps';
import { keepUntold } from './untold-outcomes';

const PROGRESS_INTERVAL_MS = 5_000;
const HEARTBEAT_MS = 30_000;
/** The service's word that somebody else has the task now, or nobody. */
const LOST_STATUS: readonly (number | undefined)[] = [409, 403, 404];

/** What a task's agent does, in one line for the author's phone; null when an event says nothing about it. */
export function describeProgress(event: AgentEvent, root: string): string | null {
  switch (event.type) {
    case 'net':
      return event.phase === 'recovered' ? '助手服务已恢复，继续处理' : netEventText(event);
    case 'reasoning':
      return THINKING;
    case 'text':
      return ANSWERING;
    case 'tool_end':
      return WAITING_FOR_MORE;
    case 'tool_start':
      return toolProgress(event.name, toolTarget(event.input, root));
    default:
      return null;
  }
}

/** Sends a text at once, then whenever it has changed, and often enough to show that somebody works. */
function reportProgress(read: () => string, send: (text: string) => void): () => void {
  let sent = read();
  let silentMs = 0;
  send(sent);
  const timer = setInterval(() => {
    silentMs += PROGRESS_INTERVAL_MS;
    const text = read();
    if (text === sent && silentMs < HEARTBEAT_MS) return;
    sent = text;
    silentMs = 0;
    send(text);
  }, PROGRESS_INTERVAL_MS);
  return () => clearInterval(timer);
}

/**
 * Keeps the service's task alive with progress reports. They never fail the work; only when the task has been taken
 * away they end, and `lost` is called with the service's word, once.
 */
export function keepTaskAlive(
  { api }: Pick<LocalAgentDeps, 'api'>,
  taskId: string,
  read: () => string,
  lost: (code: string) => void,
): () => void {
  let isOver = false;
  const stopReports = reportProgress(read, (text) => {
    api()
      .desktopTaskProgress(taskId, text)
      .catch((error) => {
        if (isOver || !(error instanceof ApiError) || !LOST_STATUS.includes(error.status)) return;
        stop();
        lost(error.code);
      });
  });
  const stop = () => {
    isOver = true;
    stopReports();
  };
  return stop;
}

/** Tells the service that a task has failed; the service queues a retryable one again. */
export async function failTask(
  { api, log }: Pick<LocalAgentDeps, 'api' | 'log'>,
  taskId: string,
  errorCode: string,
  errorMessage: string,
  retryable: boolean,
): Promise<void> {
  try {
    await api().failDesktopTask(taskId, { errorCode, errorMessage, retryable });
  } catch (error) {
    log(`回填任务失败状态出错：${messageOf(error)}`);
    // One that is to be tried again will be, as a task that was cut off.
    const tell = () => failTask({ api, log }, taskId, errorCode, errorMessage, retryable);
    if (!retryable) keepUntold(taskId, error, tell);
  }
}

/** For a failure after which a second run might undo or repeat the first one's changes. */
export const changedNote = (wroteFiles: boolean): string =>
  wroteFiles ? '。本轮已修改文件，请先核对后再重新派发。' : '';
