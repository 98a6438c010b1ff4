import { head, tail } from '../text';
import type { AgentEvent, ToolInput } from './events';
import { describeToolLine, type LiveActivity, PREPARING_TASK, type TaskLiveBuffer } from './live';
import { netEventText } from './net-state';

const LIVE_ACTIVITY_MAX = 80;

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
  progress: PREPARING_TASK,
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
  const kept = { rows: LIVE_ACTIVITY_MAX, text: TEXT_KEPT, lineOf: describeToolLine };
  return { ...live, ...activityAfter(live, event, now, kept) };
}

type Activity = Pick<TaskLiveBuffer, 'sessionId' | 'text' | 'activity' | 'inputTokens' | 'outputTokens'>;

export interface ActivityView {
  readonly rows: number;
  /** Characters of the answer's end. */
  readonly text: number;
  lineOf(tool: string, input: ToolInput): string;
}

/** What one more event changes in the view of a run: the core keeps a long one, each window a shorter one. */
export function activityAfter(
  live: Activity,
  event: AgentEvent,
  now: number,
  view: ActivityView,
): Partial<Activity> {
  const withRow = (row: Omit<LiveActivity, 'at'>, rows = live.activity) => ({
    activity: [{ ...row, at: now }, ...rows].slice(0, view.rows),
  });
  switch (event.type) {
    case 'session':
      return { sessionId: event.sessionId };
    case 'text':
      return { text: tail(live.text + event.delta, view.text) };
    case 'tool_start': {
      const { id, name, input } = event;
      return withRow({ id, name, summary: view.lineOf(name, input), ok: true });
    }
    case 'tool_end': {
      const more = event.summary && ` → ${head(event.summary, 160)}`;
      const activity = live.activity.map((row) =>
        row.id === event.id ? { ...row, ok: event.ok, summary: row.summary + more } : row,
      );
      return { activity };
    }
    case 'net': {
      const ok = event.phase === 'recovered';
      const others = live.activity.filter(({ id }) => id !== 'net');
      return withRow({ id: 'net', name: NET_NAME[event.phase], summary: netEventText(event), ok }, others);
    }
    case 'usage':
      return {
        inputTokens: live.inputTokens + event.inputTokens,
        outputTokens: live.outputTokens + event.outputTokens,
      };
    case 'stderr':
      if (!TROUBLE.test(event.line)) return {};
      return withRow({ id: `err:${now}`, name: '运行输出', summary: head(event.line, 200), ok: false });
    default:
      return {};
  }
}

const NET_NAME = {
  stalled: '助手服务无响应',
  recovered: '助手服务已恢复',
  retry: '助手请求重试',
  recovering: '助手请求重试',
} as const;
