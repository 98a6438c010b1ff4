/** One record of the runtime's output; the driver reads them line by line. */
export type OutputRecord =
  | { readonly type: 'turn.started' }
  | {
      readonly type: 'model.streaming';
      readonly payload: { readonly kind: 'text_delta' | 'reasoning_delta'; readonly delta: string };
    }
  | {
      readonly type: 'tool.updated' | 'session.updated' | 'streamRecovery.updated';
      readonly payload: Readonly<Record<string, unknown>>;
    }
  | { readonly type: 'turn.completed'; readonly payload: { readonly usage: Usage } }
  | {
      readonly type: 'turn.failed';
      readonly traceId?: string;
      readonly payload: { readonly error: Readonly<Record<string, unknown>> };
    }
  | { readonly type: 'result'; readonly response: string; readonly usage: Usage };

export interface Usage {
  readonly inputTokens: number;
  readonly outputTokens: number;
}

export type Emit = (record: OutputRecord) => void;
