/** Trouble between the runtime and the model service, as the runtime reports it. */
export type NetEvent =
  | {
      readonly type: 'net';
      readonly phase: 'retry';
      readonly attempt: number;
      readonly maxRetries: number;
      readonly delayMs: number;
      readonly statusCode?: number;
      readonly reason?: string;
      readonly message?: string;
      readonly retryable: true;
    }
  | {
      readonly type: 'net';
      readonly phase: 'stalled';
      readonly idleMs?: number;
      readonly timeoutMs?: number;
      readonly attempt?: number;
      readonly maxRetries?: number;
    }
  | {
      readonly type: 'net';
      readonly phase: 'recovering';
      readonly attempt: number;
      readonly maxRetries: number;
      readonly message?: string;
      readonly reason?: string;
    }
  | { readonly type: 'net'; readonly phase: 'recovered' };

/** The network trouble of a running turn; absent while all is well. */
export interface AgentNetState {
  readonly phase: 'retry' | 'recovering' | 'stalled';
  readonly attempt: number;
  readonly maxRetries: number;
  readonly delayMs: number;
  readonly statusCode?: number;
  readonly reason?: string;
  readonly message?: string;
  readonly idleMs?: number;
  readonly timeoutMs?: number;
  /** When this spell of trouble began, in ms. */
  readonly since: number;
  /** When the latest network event arrived, in ms. */
  readonly at: number;
}
