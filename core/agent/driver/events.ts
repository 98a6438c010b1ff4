import { type ChangeDescription, describeWrite, parseTodos } from '../../../common/agent/changes';
import type { AgentEvent, ToolInput } from '../../../common/agent/events';
import { dailyTrafficExhausted, type FailureInput } from '../../../common/agent/failure';
import { head } from '../../../common/text';
import { type Fields, fieldsOf } from '../../../common/values';
import { STEER_MARKER } from './hooks/steer';
import { isWriteTool, targetsOf } from './hooks/tool-targets';

const SUMMARY_CHARS = 300;

/** A tool's end still carries the runtime's display record, which tells what a write did. */
type RawEvent = AgentEvent | (Extract<AgentEvent, { type: 'tool_end' }> & { readonly display?: unknown });

interface TranslationState {
  /** Trouble with the model service was reported and no request has succeeded since. */
  faultOpen: boolean;
}

const numOf = (value: unknown) =>
  typeof value === 'number' && Number.isFinite(value) && value >= 0 ? value : undefined;
const strOf = (value: unknown) => (typeof value === 'string' && value !== '' ? value : undefined);
const textOf = (value: unknown) => (value === undefined || value === null ? '' : String(value));
const cut = (text: string) => (text.length > SUMMARY_CHARS ? `${head(text, SUMMARY_CHARS)}…` : text);

/** Drops what is absent, so that an event has exactly the fields that the runtime reported. */
const present = <T extends object>(fields: T): T =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined)) as T;

/** The events that one record of the runtime's output stands for. */
function translateLine(record: Fields, state: TranslationState): RawEvent[] {
  const payload = fieldsOf(record.payload);
  switch (record.type) {
    case 'turn.started':
      return typeof record.sessionId === 'string' ? [{ type: 'session', sessionId: record.sessionId }] : [];
    case 'model.streaming': {
      const delta = strOf(payload.delta);
      if (!delta) return [];
      if (payload.kind === 'text_delta') return [{ type: 'text', delta }];
      const thinks = payload.kind === 'reasoning_delta' || payload.kind === 'thinking_delta';
      return thinks ? [{ type: 'reasoning', delta }] : [];
    }
    case 'tool.updated':
      return toolEvents(payload);
    case 'session.updated':
      return sessionEvents(payload, state);
    case 'streamRecovery.updated': {
      const attempt = numOf(payload.retryNumber);
      if (attempt === undefined) return [];
      state.faultOpen = true;
      const maxRetries = Math.max(attempt, numOf(payload.maxRetries) ?? attempt);
      const [message, reason] = [strOf(payload.message), strOf(payload.failureKind)];
      return [present({ type: 'net', phase: 'recovering', attempt, maxRetries, message, reason } as const)];
    }
    case 'turn.failed':
      return [{ type: 'fail', input: failureOf(fieldsOf(payload.error), record) }];
    case 'turn.completed': {
      const usage = fieldsOf(payload.usage);
      const count = (value: unknown) => (value ?? 0) as number;
      return [
        { type: 'usage', inputTokens: count(usage.inputTokens), outputTokens: count(usage.outputTokens) },
      ];
    }
    default:
      return [];
  }
}

function toolEvents(payload: Fields): RawEvent[] {
  const id = textOf(payload.toolCallId);
  const name = textOf(payload.toolName);
  if (id === '') return [];
  if (payload.kind === 'scheduled' && name !== '') {
    return [{ type: 'tool_start', id, name, input: fieldsOf(payload.input) }];
  }
  if (payload.kind !== 'result' || typeof payload.result !== 'object' || payload.result === null) return [];
  const { success, content, error, display } = payload.result as Fields;
  const summary = [content, error].find((text) => typeof text === 'string') ?? '';
  return [
    {
      type: 'tool_end',
      id,
      ok: success !== false,
      summary: cut(summary as string),
      ...(display ? { display } : {}),
    },
  ];
}

function sessionEvents(payload: Fields, state: TranslationState): RawEvent[] {
  switch (payload.type) {
    case 'model_retry_scheduled': {
      state.faultOpen = true;
      const attempt = numOf(payload.attempt) ?? Math.max(1, (numOf(payload.nextAttempt) ?? 2) - 1);
      const maxAttempts = numOf(payload.maxAttempts);
      const maxRetries = numOf(payload.maxRetries) ?? (maxAttempts === undefined ? attempt : maxAttempts - 1);
      return [
        present({
          type: 'net',
          phase: 'retry',
          attempt,
          maxRetries: Math.max(attempt, maxRetries),
          delayMs: numOf(payload.delayMs) ?? numOf(payload.retryDelayMs) ?? 0,
          statusCode: numOf(payload.statusCode),
          reason: strOf(payload.reason),
          message: strOf(payload.message) ?? strOf(payload.error),
          retryable: true,
        } as const),
      ];
    }
    case 'model_stream_stalled': {
      state.faultOpen = true;
      const maxAttempts = numOf(payload.maxAttempts);
      return [
        present({
          type: 'net',
          phase: 'stalled',
          idleMs: numOf(payload.idleMs),
          timeoutMs: numOf(payload.timeoutMs),
          attempt: numOf(payload.attempt),
          maxRetries: maxAttempts === undefined ? undefined : Math.max(0, maxAttempts - 1),
        } as const),
      ];
    }
    case 'model_request_completed':
      if (!state.faultOpen) return [];
      state.faultOpen = false;
      return [{ type: 'net', phase: 'recovered' }];
    default: {
      const blocked = payload.hookEventName === 'PreToolUse' && payload.outcome === 'blocked';
      const { toolCallId: id } = payload;
      if (!blocked || typeof id !== 'string') return [];
      const reason = strOf(payload.blockReason) ?? '';
      const end = { type: 'tool_end', id, ok: false, summary: cut(reason) } as const;
      // Only a hook says this: a tool's own failure may quote any text of the book.
      return reason.startsWith(STEER_MARKER) ? [end, { type: 'steer_delivered', id }] : [end];
    }
  }
}

function failureOf(error: Fields, record: Fields): FailureInput {
  const attribution = fieldsOf(error.attribution);
  const { retryable } = attribution;
  return present({
    reason: strOf(attribution.reason),
    code: strOf(error.code),
    statusCode: numOf(attribution.statusCode),
    retryable: typeof retryable === 'boolean' ? retryable : undefined,
    message: strOf(error.message),
    detail: strOf(error.detail) ?? strOf(error.underlyingErrorMessage),
    providerId: strOf(attribution.providerId),
    modelId: strOf(attribution.modelId),
    traceId: strOf(record.traceId),
  });
}

/** The last record of a run that came to its end. */
interface FinalRecord {
  readonly response?: unknown;
  readonly usage?: { readonly inputTokens?: unknown; readonly outputTokens?: unknown };
}

export interface RunTotals {
  text: string;
  inputTokens: number;
  outputTokens: number;
  toolCalls: number;
  sessionId: string | null;
  /** As the tools named them, in the order of their first write. */
  readonly changedFiles: Set<string>;
  failure: FailureInput | null;
  /** Highest attempt that a retry or recovery reported. */
  retries: number;
  final: FinalRecord | null;
}

interface PendingWrite {
  readonly name: string;
  readonly input: ToolInput;
  readonly paths: readonly string[];
}

/** Folds the output of one run, line by line, into its totals and hands its events on. */
export class RunFold {
  readonly totals: RunTotals;
  private readonly state: TranslationState = { faultOpen: false };
  private readonly pending = new Map<string, PendingWrite>();

  constructor(
    resumeSessionId: string | null,
    private readonly onEvent: (event: AgentEvent) => void,
    /** Ends the run's processes: going on would only repeat a refusal. */
    private readonly kill: () => void,
  ) {
    this.totals = {
      text: '',
      inputTokens: 0,
      outputTokens: 0,
      toolCalls: 0,
      sessionId: resumeSessionId,
      changedFiles: new Set(),
      failure: null,
      retries: 0,
      final: null,
    };
  }

  line(line: string): void {
    const text = line.trim();
    if (text === '') return;
    let record: Fields;
    try {
      record = fieldsOf(JSON.parse(text));
    } catch {
      return;
    }
    const { totals } = this;
    const sessionId = typeof record.sessionId === 'string' ? record.sessionId : null;
    if (record.type === 'result') {
      totals.final = record as FinalRecord;
      totals.sessionId = sessionId ?? totals.sessionId;
      return;
    }
    totals.sessionId ??= sessionId;
    for (const event of translateLine(record, this.state)) this.take(event);
  }

  private take(event: RawEvent): void {
    const { totals } = this;
    switch (event.type) {
      case 'text':
        totals.text += event.delta;
        break;
      case 'usage':
        totals.inputTokens += event.inputTokens;
        totals.outputTokens += event.outputTokens;
        break;
      case 'session':
        totals.sessionId = event.sessionId;
        break;
      case 'fail':
        totals.failure = event.input;
        break;
      case 'net':
        this.takeNet(event);
        break;
      case 'tool_start': {
        totals.toolCalls++;
        const { id, name, input } = event;
        const paths = isWriteTool(name) ? targetsOf(input) : [];
        if (paths.length > 0) this.pending.set(id, { name, input, paths });
        this.emit(event);
        const todos = name === 'TodoWrite' ? parseTodos(input) : null;
        if (todos) this.emit({ type: 'todos', todos });
        return;
      }
      case 'tool_end':
        this.takeToolEnd(event);
        return;
    }
    this.emit(event);
  }

  private takeNet(event: Extract<AgentEvent, { type: 'net' }>): void {
    const { totals } = this;
    if (event.phase !== 'retry' && event.phase !== 'recovering') return;
    totals.retries = Math.max(totals.retries, event.attempt);
    if (event.phase === 'retry' && !totals.failure && dailyTrafficExhausted(event.message)) {
      const { statusCode, reason, message } = event;
      totals.failure = present({ statusCode, reason, message });
      this.kill();
    }
  }

  private takeToolEnd({
    id,
    ok,
    summary,
    display,
  }: Extract<RawEvent, { type: 'tool_end' }> & { display?: unknown }) {
    const write = this.pending.get(id);
    this.pending.delete(id);
    const shown = fieldsOf(display);
    const files = Array.isArray(shown.files) ? shown.files.map(fieldsOf) : null;
    // An empty list of files: what the call named was a folder.
    const written = ok && write && files?.length !== 0 ? write.paths : [];
    for (const path of written) this.totals.changedFiles.add(path);
    this.emit({ type: 'tool_end', id, ok, summary });
    for (const path of written) {
      const own = files?.find((file) => file.path === path);
      // A file that was moved is told of once, where it lies now.
      if (!own && files?.some(({ from }) => from === path)) continue;
      this.emit({ type: 'change', path, change: changeOf(write!, summary, own, shown) });
    }
  }

  private emit(event: AgentEvent): void {
    try {
      this.onEvent(event);
    } catch {
      // A listener's fault must not end the run that it listens to.
    }
  }
}

/** A tool that wrote several files displays each under `files`, with its own path and result text. */
function changeOf(
  { name, input }: PendingWrite,
  summary: string,
  own: Fields | undefined,
  display: Fields,
): ChangeDescription {
  const result = strOf(own?.result) ?? summary;
  const change = describeWrite({ name, input, result, display: own ?? display });
  const from = strOf(own?.from);
  return from ? { ...change, from: [from] } : change;
}
