import type { AgentEvent } from '../../common/agent/events';
import type { LiveActivity } from '../../common/agent/live';
import { netEventText } from '../../common/agent/net-state';
import type { TaskLiveEventPayload } from '../../common/agent/pushes';
import { describeToolInput } from './agent-notices';

export type AgentActivityRow = LiveActivity;

/** The live view of one desktop task that the local agent runs. */
export interface AgentActivity {
  readonly taskId: string;
  readonly workspaceId: string;
  readonly sessionId: string | null;
  readonly title: string | null;
  readonly note: string | null;
  /** The chat that records the task's turn. */
  readonly chatId: string | null;
  /** The end of the streamed reply. */
  readonly text: string;
  readonly progress: string;
  readonly progressAt: number;
  /** Newest first. */
  readonly activity: readonly AgentActivityRow[];
  readonly inputTokens: number;
  readonly outputTokens: number;
  readonly startedAt: number;
  readonly updatedAt: number;
  readonly done: boolean;
  readonly ok: boolean;
  readonly error: string | null;
}

const AGENT_ACTIVITY_MAX = 40;
const TEXT_KEPT = 6_000;
const WAITING = '等我一下，正在等待助手响应…';
const TROUBLE = /error|错误|失败|failed|refused|denied|timeout|超时/i;

const fresh = (taskId: string, workspaceId: string, now: number): AgentActivity => ({
  taskId,
  workspaceId,
  sessionId: null,
  title: null,
  note: null,
  chatId: null,
  text: '',
  progress: WAITING,
  progressAt: now,
  activity: [],
  inputTokens: 0,
  outputTokens: 0,
  startedAt: now,
  updatedAt: now,
  done: false,
  ok: false,
  error: null,
});

/** Folds one push into its task's activity; answers nothing when the push says nothing about it. */
export function foldTaskPush(
  before: AgentActivity | undefined,
  push: TaskLiveEventPayload,
  now: number,
): AgentActivity | undefined {
  const { taskId, workspaceId } = push;
  if ('start' in push) {
    const { title, note } = push.start;
    return {
      ...fresh(taskId, workspaceId, now),
      title: title ?? null,
      note: note ?? null,
      progress: '等我一下，正在准备任务…',
    };
  }
  if ('snapshot' in push) {
    const { snapshot } = push;
    return {
      ...(before ?? fresh(taskId, snapshot.workspaceId, now)),
      workspaceId: snapshot.workspaceId,
      sessionId: snapshot.sessionId,
      text: snapshot.text,
      activity: [...snapshot.activity],
      inputTokens: snapshot.inputTokens,
      outputTokens: snapshot.outputTokens,
      startedAt: snapshot.startedAt,
      progress: snapshot.progress || WAITING,
      progressAt: snapshot.progressAt || snapshot.startedAt,
      done: snapshot.done === true,
      ok: snapshot.ok === true,
      updatedAt: now,
    };
  }
  if ('chatId' in push) return before && { ...before, chatId: push.chatId, updatedAt: now };
  if ('done' in push) {
    const error = push.error || before?.error || null;
    return before && { ...before, done: true, ok: push.ok === true, error, updatedAt: now };
  }
  if (!push.event) return undefined;
  const base: AgentActivity = {
    ...(before ?? fresh(taskId, workspaceId, now)),
    workspaceId,
    updatedAt: now,
    ...(push.progress ? { progress: push.progress, progressAt: now } : {}),
  };
  return { ...base, ...changeOf(base, push.event, now) };
}

function changeOf(base: AgentActivity, event: AgentEvent, now: number): Partial<AgentActivity> {
  const withRow = (row: Omit<AgentActivityRow, 'at'>, rows = base.activity) => ({
    activity: [{ ...row, at: now }, ...rows].slice(0, AGENT_ACTIVITY_MAX),
  });
  switch (event.type) {
    case 'session':
      return { sessionId: event.sessionId };
    case 'text':
      return { text: (base.text + event.delta).slice(-TEXT_KEPT) };
    case 'tool_start': {
      const { id, name, input } = event;
      return withRow({ id, name, summary: describeToolInput(name, input), ok: true });
    }
    case 'tool_end': {
      const more = event.summary ? ` → ${event.summary.slice(0, 160)}` : '';
      return {
        activity: base.activity.map((row) =>
          row.id === event.id ? { ...row, ok: event.ok, summary: row.summary + more } : row,
        ),
      };
    }
    case 'net': {
      const others = base.activity.filter((row) => row.id !== 'net');
      const ok = event.phase === 'recovered';
      return withRow({ id: 'net', name: NET_NAME[event.phase], summary: netEventText(event), ok }, others);
    }
    case 'usage':
      return {
        inputTokens: base.inputTokens + event.inputTokens,
        outputTokens: base.outputTokens + event.outputTokens,
      };
    case 'stderr':
      if (!TROUBLE.test(event.line)) return {};
      return withRow({ id: `err:${now}`, name: '运行输出', summary: event.line.slice(0, 200), ok: false });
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
