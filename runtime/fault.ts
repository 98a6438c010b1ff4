import { APICallError } from '@ai-sdk/provider';

/** The reason of a refusal that has no better known one. */
const REFUSED = 'request_refused';

/** Why a model request did not give a whole answer. */
export class ModelFault extends Error {
  constructor(
    message: string,
    readonly kind: {
      readonly reason: string;
      readonly retryable: boolean;
      readonly code?: string;
      readonly statusCode?: number;
      /** How long the service asks to wait. */
      readonly retryAfterMs?: number;
      readonly traceId?: string;
      readonly detail?: string;
    },
  ) {
    super(message);
    this.name = 'ModelFault';
  }

  /** The service does not like the request as such. */
  get isRefusal(): boolean {
    const { statusCode = 0, reason } = this.kind;
    return [400, 422].includes(statusCode) && reason === REFUSED && !this.exceedsContext;
  }

  /** The service says that the conversation does not fit the model. */
  get exceedsContext(): boolean {
    const text = `${this.kind.code} ${this.message}`;
    return /context[ _-]?(?:length|window)|maximum context|(?:prompt|input) is too long|input length|token limit|超出.{0,6}上下文/i.test(
      text,
    );
  }
}

export function faultOf(error: unknown): ModelFault {
  if (error instanceof ModelFault) return error;
  if (APICallError.isInstance(error)) {
    const { statusCode, responseHeaders = {} } = error;
    const { code, message } = tellingOf(error.responseBody);
    if (statusCode === undefined || statusCode < 400) return brokenConnection(error);
    const text = message ?? `HTTP ${statusCode}`;
    const lasting = lastingCause(`${code} ${text}`);
    return new ModelFault(code && !text.includes(code) ? `${code}: ${text}` : text, {
      reason: lasting ?? reasonOf(statusCode),
      retryable: isPassing(statusCode) && !lasting,
      code,
      statusCode,
      retryAfterMs: retryAfter(responseHeaders),
      traceId:
        responseHeaders['x-trace-id'] ?? responseHeaders['x-request-id'] ?? responseHeaders['request-id'],
      detail: error.responseBody?.slice(0, 1500),
    });
  }
  if (isPlainObject(error)) {
    // An error record inside a stream that began well.
    const { code, message = JSON.stringify(error) } = tellingOf(JSON.stringify(error));
    const lasting = lastingCause(`${code} ${message}`);
    const retryable = !lasting && !/invalid|not_found|permission|authentication/i.test(code ?? '');
    return new ModelFault(message, { reason: lasting ?? code ?? 'server_error', retryable, code });
  }
  return brokenConnection(error);
}

function brokenConnection(error: unknown): ModelFault {
  const messages: string[] = [];
  for (let at = error; at instanceof Error && messages.length < 5; at = at.cause) {
    const code = (at as NodeJS.ErrnoException).code;
    const text = code && !at.message.includes(code) ? `${code} ${at.message}`.trim() : at.message;
    if (text && !messages.includes(text)) messages.push(text);
  }
  return new ModelFault(messages.join(': ') || String(error), { reason: 'network_error', retryable: true });
}

const isPlainObject = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !(value instanceof Error);

/** Services wrap their errors differently: {error: {code, message}}, {error: "…"} or {code, message}. */
function tellingOf(body: string | undefined): { code?: string; message?: string } {
  let record: unknown;
  try {
    record = JSON.parse(body ?? '');
  } catch {
    return {};
  }
  if (!isPlainObject(record)) return {};
  const inner = isPlainObject(record.error) ? record.error : record;
  const text = (...values: unknown[]) => values.find((value) => typeof value === 'string' && value !== '');
  return {
    code: text(inner.code, inner.type) as string | undefined,
    message: text(inner.message, record.error, record.message, record.detail) as string | undefined,
  };
}

/** What only the user can mend. Services say it under all kinds of statuses, so their words count. */
function lastingCause(text: string): string | undefined {
  const unpaid =
    /insufficient[ _](?:quota|balance|funds|credit)|exceeded your current quota|credit balance is too low|余额不足|欠费/i;
  if (unpaid.test(text)) return 'insufficient_balance';
  return /\bmodel\b.{0,80}\bnot exist/i.test(text) ? 'model_not_found' : undefined;
}

const isPassing = (status: number) => [408, 409, 425, 429].includes(status) || status >= 500;

function reasonOf(status: number): string {
  if (status === 401 || status === 403) return 'auth_failed';
  if (status === 402) return 'insufficient_balance';
  if (status === 429) return 'rate_limited';
  if (status === 529) return 'overloaded';
  if (status === 408 || status === 504) return 'timeout';
  return status >= 500 ? 'server_error' : REFUSED;
}

function retryAfter(headers: Readonly<Record<string, string | undefined>>): number | undefined {
  const inMs = Number.parseFloat(headers['retry-after-ms'] ?? '');
  if (inMs >= 0) return inMs;
  const given = headers['retry-after'];
  if (!given) return undefined;
  const seconds = Number(given);
  const ms = Number.isNaN(seconds) ? Date.parse(given) - Date.now() : seconds * 1000;
  return Number.isNaN(ms) ? undefined : Math.max(0, ms);
}
