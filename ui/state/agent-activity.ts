import { type LiveActivity, PREPARING_TASK, WAITING_FOR_ANSWER } from '../../common/agent/live';
import type { TaskLiveEventPayload } from '../../common/agent/pushes';
import { type ActivityView, activityAfter } from '../../common/agent/task-live';
import { describeToolInput } from './agent-notices';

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
  readonly activity: readonly LiveActivity[];
  readonly inputTokens: number;
  readonly outputTokens: number;
  readonly startedAt: number;
  readonly updatedAt: number;
  readonly done: boolean;
  readonly ok: boolean;
  readonly error: string | null;
}

const VIEW: ActivityView = { rows: 40, text: 6_000, lineOf: describeToolInput };

const fresh = (taskId: string, workspaceId: string, now: number): AgentActivity => ({
  taskId,
  workspaceId,
  sessionId: null,
  title: null,
  note: null,
  chatId: null,
  text: '',
  progress: WAITING_FOR_ANSWER,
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
      progress: PREPARING_TASK,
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
      progress: snapshot.progress || WAITING_FOR_ANSWER,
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
  return { ...base, ...activityAfter(base, push.event, now, VIEW) };
}
