import type { AgentEvent } from './events';
import { describeToolLine, type LiveActivity, type TaskLiveBuffer } from './live';
import { netEventText } from './net-state';

export const LIVE_ACTIVITY_MAX = 80;

const TEXT_KEPT = 20_000;
const TROUBLE = /error|错误|失败|failed|refused|denied|timeout|超时/i;

export const newTaskLive = (taskId: string, workspaceId: string, now: number): TaskLiveBuffer => ({
  taskId,
  workspaceId,
  sessionId: null,
  text: '',
  activity: [],
  inputTokens: 0,
  outputTokens: 0,
  startedAt: now,
  progress: '等我一下，正在准备任务…',
  progressAt: now,
  done: false,
  ok: false,
});

/** The live record of a desktop task after one more event. */
export function foldTaskLive(
  before: TaskLiveBuffer,
  event: AgentEvent,
  progress: string | null | undefined,
  now: number,
): TaskLiveBuffer {
  const live = progress ? { ...before, progress, progressAt: now } : before;
  const withRow = (row: Omit<LiveActivity, 'at'>, rows = live.activity): TaskLiveBuffer => ({
    ...live,
    activity: [{ ...row, at: now }, ...rows].slice(0, LIVE_ACTIVITY_MAX),
  });
  switch (event.type) {
    case 'session':
      return { ...live, sessionId: event.sessionId };
    case 'text':
      return { ...live, text: (live.text + event.delta).slice(-TEXT_KEPT) };
    case 'tool_start': {
      const { id, name, input } = event;
      return withRow({ id, name, summary: describeToolLine(name, input), ok: true });
    }
    case 'tool_end': {
      const more = event.summary && ` → ${event.summary.slice(0, 160)}`;
      const activity = live.activity.map((row) =>
        row.id === event.id ? { ...row, ok: event.ok, summary: row.summary + more } : row,
      );
      return { ...live, activity };
    }
    case 'net':
      return withRow(
        {
          id: 'net',
          name: NET_NAME[event.phase],
          summary: netEventText(event),
          ok: event.phase === 'recovered',
        },
        live.activity.filter(({ id }) => id !== 'net'),
      );
    case 'usage':
      return {
        ...live,
        inputTokens: live.inputTokens + event.inputTokens,
        outputTokens: live.outputTokens + event.outputTokens,
      };
    case 'stderr':
      if (!TROUBLE.test(event.line)) return live;
      return withRow({ id: `err:${now}`, name: '运行输出', summary: event.line.slice(0, 200), ok: false });
    default:
      return live;
  }
}

const NET_NAME = {
  stalled: '助手服务无响应',
  recovered: '助手服务已恢复',
  retry: '助手请求重试',
  recovering: '助手请求重试',
} as const;
