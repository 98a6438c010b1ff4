import type { AgentQueueSnapshot } from './chats';
import type { AgentChatEvent, AgentEvent } from './events';
import type { TaskLiveBuffer } from './live';
import type { AgentNetState } from './net-state';

export interface AgentChatEventPayload {
  readonly chatId: string;
  /** One counter over all chats: it orders pushes against each other and against snapshots. */
  readonly seq: number;
  readonly event: AgentChatEvent;
}

interface OfTask {
  readonly taskId: string;
  readonly workspaceId: string;
}

interface TaskLiveStart extends OfTask {
  readonly start: { readonly title: string; readonly note: string; readonly isAutomatic: boolean };
}

interface TaskLiveChat extends OfTask {
  readonly chatId: string;
}

interface TaskLiveEvent extends OfTask {
  readonly event: Exclude<AgentEvent, { readonly type: 'fail' }>;
  readonly progress?: string;
}

interface TaskLiveDone extends OfTask {
  readonly done: true;
  readonly ok: boolean;
  readonly error?: string;
}

/** Sent to the live-task window only. */
interface TaskLiveSnapshot extends OfTask {
  readonly snapshot: TaskLiveBuffer;
}

/** Tell the variants apart with `in`: each has exactly one of start, chatId, event, done, snapshot. */
export type TaskLiveEventPayload =
  TaskLiveStart | TaskLiveChat | TaskLiveEvent | TaskLiveDone | TaskLiveSnapshot;

/** One workspace that holds a run slot. */
export interface AgentStatusEntry {
  readonly workspaceId: string;
  readonly kind: 'task' | 'chat';
  /** The task's or the chat's id. */
  readonly id: string;
  /** Present only while the run is in a network fault. */
  readonly net?: AgentNetState;
}

export interface AgentQueueChanged extends AgentQueueSnapshot {
  readonly chatId: string;
}
