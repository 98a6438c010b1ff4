import { APICallError } from '@ai-sdk/provider';

/** The reason of a refusal that has no better known one. */
const REFUSED = 'request_refused';
export const STALLED = 'stream_timeout';
export const TOO_LONG = 'context_length_exceeded';
export const REVIEWED = 'content_not_allowed';
export const NO_TOOLS = 'tools_unavailable';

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
    return [400, 422].includes(statusCode) && reason === REFUSED;
  }

  /** The service says that the conversation does not fit the model. */
  get exceedsContext(): boolean {
    return this.kind.reason === TOO_LONG;
  }

  /** The service takes few requests at a time, and others are being answered. */
  get isCrowded(): boolean {
    const { statusCode, code } = this.kind;
    return statusCode === 429 && (code === '1302' || /concurren|并发/i.test(this.message));
  }

  /** The service has worked for minutes, perhaps to the end, and its answer is lost. */
  get isCostly(): boolean {
    return this.kind.reason === STALLED || [504, 524].includes(this.kind.statusCode ?? 0);
  }
}

export function faultOf(error: unknown): ModelFault {
  if (error instanceof ModelFault) return error;
  if (APICallError.isInstance(error)) {
    const { statusCode, responseHeaders = {} } = error;
    const { code, message } = tellingOf(error.responseBody);
    if (statusCode === undefined || statusCode < 400) return brokenConnection(error);
    const text = message ?? `HTTP ${statusCode}`;
    const lasting = statusCode === 413 ? TOO_LONG : lastingCause(`${code} ${text}`);
    // A known cause says more than a status that stands for a wrong key as well.
    const isMisleading = lasting !== undefined && [401, 403].includes(statusCode);
    return new ModelFault(told(lasting, code && !text.includes(code) ? `${code}: ${text}` : text), {
      reason: lasting ?? reasonOf(statusCode),
      retryable: isPassing(statusCode) && !lasting,
      code,
      statusCode: isMisleading ? undefined : statusCode,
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
    return new ModelFault(told(lasting, message), {
      reason: lasting ?? code ?? 'server_error',
      retryable,
      code,
    });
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
  const text = messages.join(': ') || String(error);
  const reason = /UND_ERR_(?:HEADERS|BODY)_TIMEOUT/.test(text) ? STALLED : 'network_error';
  return new ModelFault(text, { reason, retryable: true });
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
  const inner = [record.error, record.base_resp].find(isPlainObject) ?? record;
  const text = (...values: unknown[]) => values.find((value) => typeof value === 'string' && value !== '');
  const number = (value: unknown) => (typeof value === 'number' ? String(value) : value);
  return {
    code: text(number(inner.code), inner.type, number(inner.status_code)) as string | undefined,
    message: text(
      inner.message,
      record.error,
      record.message,
      record.detail,
      inner.msg,
      inner.error_msg,
      inner.status_msg,
    ) as string | undefined,
  };
}

/**
 * What no repetition mends, in the words of many services: they say it under all kinds of statuses. The first that
 * matches counts.
 */
const LASTING_CAUSES: readonly (readonly [reason: string, words: RegExp])[] = [
  [
    'insufficient_balance',
    /insufficient[ _](?:account[ _])?(?:quota|balance|funds|credit)|exceeded your current quota|credit balance is too low|AccountOverdue|Arrearage|余额不足|欠费|套餐已到期|^(?:1113|1309|1310)\b/i,
  ],
  [
    'region_unavailable',
    /unsupported_country|(?:country|region|territory|location)\b.{0,40}\bnot (?:supported|available)|not available in your (?:country|region)/i,
  ],
  [
    REVIEWED,
    /data_inspection|inappropriate content|sensitive ?content|content[ _](?:policy|filter|exists risk)|ResponsibleAIPolicy|high risk|new_sensitive|不安全或敏感|内容审查|^1301\b/i,
  ],
  [
    NO_TOOLS,
    /not support (?:tool|function)|support tool use|(?:tools?|function[ _]call\w*) (?:is|are) not supported|enable-auto-tool-choice|不支持.{0,6}(?:工具|函数)/i,
  ],
  [
    'model_not_found',
    /\bmodel\b.{0,80}\bnot (?:exist|found)|model_?not_?found|unknown model|no such model|OrModel\.NotFound|模型不存在|^1211\b/i,
  ],
  [
    TOO_LONG,
    /context[ _-]?(?:length|window|size)|maximum context|maximum prompt length|(?:prompt|input) is too long|input length|input token count|max_seq_len|max message tokens|token limit|超出.{0,6}上下文|超长|^1261\b/i,
  ],
];

const lastingCause = (text: string): string | undefined =>
  LASTING_CAUSES.find(([, words]) => words.test(text))?.[0];

/** Whether a refusal says what only the user can mend. */
export const hasLastingCause = (text: string): boolean => lastingCause(text) !== undefined;

/** The service's own words, after what they mean where the writer would not know. */
function told(reason: string | undefined, text: string): string {
  if (reason === REVIEWED) return `助手服务的内容审查没有放行：${text}`;
  return reason === NO_TOOLS ? `这个助手按现在的设置用不了工具：${text}` : text;
}

const isPassing = (status: number) => [408, 409, 425, 429].includes(status) || status >= 500;

function reasonOf(status: number): string {
  if (status === 401 || status === 403) return 'auth_failed';
  if (status === 402) return 'insufficient_balance';
  if (status === 429) return 'rate_limited';
  if (status === 529) return 'overloaded';
  if ([408, 504, 524].includes(status)) return 'timeout';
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
