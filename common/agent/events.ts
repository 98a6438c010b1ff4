import type { ChangeDescription, TodoItem } from './changes';
import type { AgentFailure, FailureInput } from './failure';
import type { NetEvent } from './net-state';

export interface TokenUsage {
  readonly inputTokens: number;
  readonly outputTokens: number;
}

/** Events that reach the windows as the runtime gave them. */
type SharedEvent =
  | { readonly type: 'session'; readonly sessionId: string }
  | { readonly type: 'text'; readonly delta: string }
  | { readonly type: 'reasoning'; readonly delta: string }
  | NetEvent
  | ({ readonly type: 'usage' } & TokenUsage)
  | { readonly type: 'todos'; readonly todos: readonly TodoItem[] }
  /** `path`: as the tool named it; in chat events relative to the book folder. */
  | { readonly type: 'change'; readonly path: string; readonly change: ChangeDescription };

export type ToolInput = Readonly<Record<string, unknown>>;

/** One event of an agent turn, as the runtime's driver hands it on. */
export type AgentEvent =
  | SharedEvent
  | { readonly type: 'tool_start'; readonly id: string; readonly name: string; readonly input: ToolInput }
  | { readonly type: 'tool_end'; readonly id: string; readonly ok: boolean; readonly summary: string }
  | { readonly type: 'fail'; readonly input: FailureInput }
  | { readonly type: 'stderr'; readonly line: string }
  /** `id`: the tool call that carried the message. */
  | { readonly type: 'steer_delivered'; readonly id: string };

/** The turn is over, or given up. Which fields stand depends on who ended it. */
export interface AgentDoneEvent {
  readonly type: 'done';
  readonly ok: boolean;
  readonly cancelled?: boolean;
  readonly error?: string | null;
  readonly failure?: AgentFailure | null;
  /** Relative to the book folder. */
  readonly changedFiles: readonly string[];
  readonly title?: string;
  readonly workspaceId?: string;
  readonly usage?: TokenUsage;
}

/** One event of a chat turn, as it is pushed to the windows. */
export type AgentChatEvent =
  | SharedEvent
  | { readonly type: 'tool_start'; readonly id: string; readonly name: string; readonly target: string }
  /** `name` renames the tool entry: a steering message was delivered at this call. */
  | {
      readonly type: 'tool_end';
      readonly id: string;
      readonly ok: boolean;
      readonly summary?: string;
      readonly name?: string;
    }
  | { readonly type: 'steer'; readonly id: string; readonly text: string }
  /** `id`: the steering message. */
  | { readonly type: 'steer_delivered'; readonly id: string }
  | AgentDoneEvent;
