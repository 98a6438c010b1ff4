import type { ChangeEntry, TodoItem } from './changes';

/** Milliseconds of reasoning: closed spells in `ms`, an open one since `since`. */
export interface ThinkClock {
  readonly ms: number;
  readonly since: number | null;
}

export interface LiveTool {
  readonly id: string;
  readonly name: string;
  readonly target: string;
  /** Absent while the call runs. */
  readonly ok?: boolean;
}

/** A message that the user added to the running turn. */
export interface LiveSteer {
  readonly id: string;
  readonly text: string;
  readonly delivered?: boolean;
}

/** What a chat's running turn looks like at this moment. */
export interface ChatLive {
  readonly text: string;
  readonly tools: readonly LiveTool[];
  readonly at: number;
  readonly progress: string;
  readonly reasoning: string;
  readonly think: ThinkClock;
  readonly todos: readonly TodoItem[] | null;
  readonly changes: readonly ChangeEntry[];
  readonly steers: readonly LiveSteer[];
}

/** `seq`: the number of the last push folded into `live`; only later pushes apply to it. */
export interface ChatLiveSnapshot {
  readonly seq: number;
  readonly live: ChatLive;
}

export interface LiveActivity {
  readonly id: string;
  readonly name: string;
  readonly summary: string;
  readonly ok: boolean;
  readonly at: number;
}

/** The live record of a desktop task. */
export interface TaskLiveBuffer {
  readonly taskId: string;
  readonly workspaceId: string;
  readonly sessionId: string | null;
  readonly text: string;
  /** Newest first. */
  readonly activity: readonly LiveActivity[];
  readonly inputTokens: number;
  readonly outputTokens: number;
  readonly startedAt: number;
  readonly progress: string;
  readonly progressAt: number;
  readonly done: boolean;
  readonly ok: boolean;
}
