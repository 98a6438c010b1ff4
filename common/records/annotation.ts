import type { Priority } from './shared';
import type { AgentExecutor } from './task';

export type AnnotationStatus =
  'pending' | 'processing' | 'waiting_user' | 'resolved' | 'rejected' | 'obsolete';

export type AnchorStatus = 'anchored' | 'shifted' | 'orphaned';

/** The state of the assistant task behind an annotation. */
export type AnnotationTaskStatus =
  'queued' | 'claimed' | 'running' | 'succeeded' | 'failed' | 'cancelled' | 'dead';

export interface AnnotationReplyEntry {
  readonly id: string;
  /** "agent", "human", or another value for an entry of the system. */
  readonly authorKind: string;
  readonly body: string;
  readonly createdAt: string;
}

/** A comment on lines of a file, or on the whole file (lines 0 to 0). */
export interface Annotation {
  readonly id: string;
  readonly shortId?: string;
  readonly workspaceId: string;
  readonly fileId: string;
  readonly file?: { readonly name: string; readonly path: string } | null;
  readonly startLine: number;
  readonly endLine: number;
  readonly quote?: string | null;
  readonly body: string;
  readonly priority?: Priority;
  readonly status: AnnotationStatus;
  readonly anchorStatus?: AnchorStatus;
  /** "agent" when an assistant wrote it. */
  readonly authorKind?: string;
  readonly creator?: { readonly nickname?: string } | null;
  /** Present when it is assigned to the assistant. */
  readonly assignedTo?: unknown;
  readonly replyCount?: number;
  readonly agentTaskId?: string | null;
  readonly agentTaskStatus?: AnnotationTaskStatus | null;
  readonly agentExecutor?: string | null;
  /** "providerId/modelId". */
  readonly agentModel?: string | null;
  readonly agentError?: string | null;
  /** Why a new annotation got no assistant task. */
  readonly agentSkippedReason?: string | null;
  readonly createdAt: string;
  /** Also the token of the optimistic concurrency check. */
  readonly updatedAt: string;
  /** The whole thread, oldest first; only when one annotation is read. */
  readonly replies?: readonly AnnotationReplyEntry[];
}

export interface AnnotationDraft {
  readonly fileId: string;
  readonly startLine: number;
  readonly endLine: number;
  readonly body: string;
  readonly priority?: Priority;
  readonly assignToAgent?: boolean;
  readonly executor?: AgentExecutor;
  /** "providerId/modelId". */
  readonly model?: string;
  readonly skillIds?: readonly string[];
}

/** The quoted lines with their context, by which an annotation is found again. */
export interface AnchorSnippet {
  readonly quote: string;
  readonly prefixText: string;
  readonly suffixText: string;
}

export interface RevisionSnippet extends AnchorSnippet {
  readonly baseRevisionId: string | null;
}

export interface AnnotationCreateResult {
  readonly annotation: Annotation;
  /** Present only when an assistant task was made. */
  readonly agentTask?: { readonly id: string } | null;
}

export interface AnnotationReplyResult {
  readonly redispachedTaskId?: string | null;
  readonly dispatchSkipReason?: string | null;
}

export interface AnnotationHistoryEvent {
  readonly id: string;
  readonly kind: string;
  readonly createdAt: string;
}

export interface AnnotationFilter {
  readonly workspaceId?: string;
  readonly fileId?: string;
  readonly status?: string;
  readonly anchorStatus?: string;
  readonly limit?: number;
  readonly cursor?: string;
}

export interface MyAnnotationFilter {
  readonly status?: string;
  readonly priority?: string;
  readonly anchorStatus?: string;
  readonly workspaceId?: string;
  readonly limit?: number;
  readonly cursor?: string;
}
