export const FAILURE_KINDS = [
  'auth',
  'rate_limit',
  'quota',
  'overloaded',
  'server',
  'network',
  'timeout',
  'model',
  'context',
  'process',
  'interrupted',
  'unknown',
] as const;

export type FailureKind = (typeof FAILURE_KINDS)[number];

/** What a window offers after a failed turn; the first of a list is the main button. */
export type FailureAction = 'retry' | 'switchModel' | 'settings' | 'newChat';

/** Everything that is known about a failed turn before it is classified. */
export interface FailureInput {
  readonly reason?: string;
  readonly code?: string;
  readonly statusCode?: number;
  readonly retryable?: boolean;
  readonly message?: string;
  readonly detail?: string;
  readonly providerId?: string;
  readonly modelId?: string;
  readonly traceId?: string;
  readonly retries?: number;
  /** null: the process ended without a code (killed, or never started). */
  readonly exitCode?: number | null;
  /** Set when the run was ended by its time limit. */
  readonly timedOutMinutes?: number;
}

export interface AgentFailure {
  readonly kind: FailureKind;
  readonly title: string;
  readonly hint: string;
  readonly retryable: boolean;
  readonly actions: readonly FailureAction[];
  readonly statusCode?: number;
  readonly code?: string;
  readonly reason?: string;
  /** Labelled lines for the details area; may be empty. */
  readonly detail: string;
}
