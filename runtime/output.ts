/** A text this short is a placeholder, and may be part of ordinary words. */
const SHORTEST_SECRET = 8;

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

/** Takes a secret out of every text that leaves the process or reaches the model. */
export function redactor(secret: string): (text: string) => string {
  if (secret.length < SHORTEST_SECRET) return (text) => text;
  return (text) => (text.includes(secret) ? text.replaceAll(secret, '［已隐去］') : text);
}
