import { setTimeout as wait } from 'node:timers/promises';
import type {
  LanguageModelV3CallOptions,
  LanguageModelV3FunctionTool,
  LanguageModelV3Message,
  LanguageModelV3Prompt,
  LanguageModelV3ReasoningPart,
  LanguageModelV3StreamPart,
  LanguageModelV3TextPart,
  LanguageModelV3ToolCallPart,
  LanguageModelV3Usage,
} from '@ai-sdk/provider';
import { faultOf, ModelFault } from './fault';
import type { Model } from './model';
import type { Emit, Usage } from './output';
import type { Limits } from './settings';

export interface ToolCall {
  readonly id: string;
  readonly name: string;
  /** As the model wrote it: JSON, when all went well. */
  readonly input: string;
}

export type ReplyPart = LanguageModelV3TextPart | LanguageModelV3ReasoningPart | LanguageModelV3ToolCallPart;

/** One whole answer of the model. */
export interface Reply {
  readonly parts: readonly ReplyPart[];
  readonly text: string;
  readonly calls: readonly ToolCall[];
  /** The answer ended at the output limit. */
  readonly cutOff: boolean;
  readonly usage: Usage;
}

/** When the last byte of an answer came. */
export interface Pulse {
  at: number;
}

export interface Requester {
  readonly model: Model;
  readonly limits: Limits;
  readonly emit: Emit;
  readonly pulse: Pulse;
  /** The ids of all tool calls so far: some services count anew in each answer. */
  readonly callIds: Set<string>;
}

const CONTINUE =
  '（上一条回复在传输中断开了。请从断开的地方直接接着写，不要重复已经写出的内容，也不要提到中断。）';

const user = (text: string): LanguageModelV3Message => ({ role: 'user', content: [{ type: 'text', text }] });

/**
 * Asks the model until it has answered in full. A request that fails before anything arrived is sent again after a
 * while; an answer that breaks off is taken up where it broke. Both are reported, and both end some time.
 */
export async function requestReply(
  { model, limits, emit, pulse, callIds }: Requester,
  prompt: LanguageModelV3Prompt,
  tools: readonly LanguageModelV3FunctionTool[],
): Promise<Reply> {
  /** Text of broken answers, which the reader has seen already. */
  let kept = '';
  let retries = 0;
  let recoveries = 0;
  let plain = false;
  const updated = (payload: Record<string, unknown>) => emit({ type: 'session.updated', payload });

  for (;;) {
    const answer = new Answer(emit, callIds);
    const messages: LanguageModelV3Prompt = kept
      ? [...prompt, { role: 'assistant', content: [{ type: 'text', text: kept }] }, user(CONTINUE)]
      : prompt;
    const extras = model.extras(messages, plain);
    const watch = watchStream(pulse, limits, (idleMs) =>
      updated({
        type: 'model_stream_stalled',
        idleMs,
        timeoutMs: limits.stallTimeoutMs,
        attempt: recoveries + 1,
        maxAttempts: limits.streamRecoveries + 1,
      }),
    );
    try {
      const options: LanguageModelV3CallOptions = {
        prompt: messages,
        ...(tools.length > 0 ? { tools: [...tools] } : {}),
        abortSignal: watch.signal,
        ...extras,
      };
      const { stream } = await model.language.doStream(options);
      for await (const part of stream) answer.take(part);
      if (!answer.ended) {
        throw new ModelFault('回复没有结束标记就断开了', { reason: 'stream_ended_early', retryable: true });
      }
      updated({ type: 'model_request_completed' });
      if (answer.isFiltered) {
        const message = '助手服务的内容审查中断了这次回复，请调整内容或换一个助手';
        throw new ModelFault(message, { reason: 'content_filter', retryable: false });
      }
      return answer.reply(kept);
    } catch (error) {
      const fault = watch.stalled
        ? new ModelFault('助手服务长时间没有数据', { reason: 'stream_timeout', retryable: true })
        : faultOf(error);
      const { reason, retryable, statusCode } = fault.kind;
      if (
        model.hasNiceties &&
        !plain &&
        (statusCode === 400 || statusCode === 422) &&
        !fault.exceedsContext
      ) {
        plain = true;
        continue;
      }
      if (!retryable) throw fault;
      if (answer.begun || watch.stalled) {
        if (++recoveries > limits.streamRecoveries) throw fault;
        kept += answer.text;
        emit({
          type: 'streamRecovery.updated',
          payload: {
            retryNumber: recoveries,
            maxRetries: limits.streamRecoveries,
            message: fault.message,
            failureKind: reason,
          },
        });
        await wait(Math.min(limits.longestRetryMs, limits.firstRetryMs * recoveries));
        continue;
      }
      if (++retries > limits.requestRetries) throw fault;
      const doubled = Math.min(limits.longestRetryMs, limits.firstRetryMs * 2 ** (retries - 1));
      const delayMs = Math.min(fault.kind.retryAfterMs ?? doubled, LONGEST_ASKED_WAIT_MS);
      updated({
        type: 'model_retry_scheduled',
        attempt: retries,
        maxRetries: limits.requestRetries,
        delayMs,
        statusCode,
        reason,
        message: fault.message,
      });
      await wait(delayMs);
    } finally {
      watch.stop();
    }
  }
}

const LONGEST_ASKED_WAIT_MS = 120_000;

/** Tells of silence on the line, and ends the request when it lasts. */
function watchStream(pulse: Pulse, limits: Limits, onSilence: (idleMs: number) => void) {
  const abort = new AbortController();
  const watch = { signal: abort.signal, stalled: false, stop: () => clearInterval(timer) };
  pulse.at = Date.now();
  let told = 0;
  const step = Math.min(limits.stallNoticeMs, limits.stallTimeoutMs);
  const timer = setInterval(
    () => {
      const idle = Date.now() - pulse.at;
      if (idle >= limits.stallTimeoutMs) {
        watch.stalled = true;
        watch.stop();
        abort.abort();
      } else if (idle < limits.stallNoticeMs) {
        told = 0;
      } else if (idle >= told + limits.stallNoticeMs) {
        told = idle;
        onSilence(idle);
      }
    },
    Math.max(20, step / 4),
  );
  return watch;
}

type Metadata = LanguageModelV3TextPart['providerOptions'];

/** Collects the parts of one answer and hands the text on as it comes. */
class Answer {
  begun = false;
  ended = false;
  private finish = '';
  private usage: LanguageModelV3Usage | null = null;
  private readonly parts: (
    | { type: 'text' | 'reasoning'; id: string; text: string; providerOptions?: Metadata }
    | LanguageModelV3ToolCallPart
  )[] = [];
  private readonly calls: ToolCall[] = [];

  constructor(
    private readonly emit: Emit,
    private readonly callIds: Set<string>,
  ) {}

  private uniqueId(id: string): string {
    const unique = id === '' || this.callIds.has(id) ? `${id || 'call'}-${this.callIds.size}` : id;
    this.callIds.add(unique);
    return unique;
  }

  get text(): string {
    return this.parts.map((part) => (part.type === 'text' ? part.text : '')).join('');
  }

  /** What came before the service stepped in is no whole answer. */
  get isFiltered(): boolean {
    return this.finish === 'content-filter' && this.calls.length === 0;
  }

  take(part: LanguageModelV3StreamPart): void {
    switch (part.type) {
      case 'text-start':
      case 'reasoning-start': {
        const type = part.type === 'text-start' ? 'text' : 'reasoning';
        this.parts.push({ type, id: part.id, text: '', providerOptions: part.providerMetadata });
        break;
      }
      case 'text-delta':
      case 'reasoning-delta':
      case 'text-end':
      case 'reasoning-end': {
        const type = part.type.startsWith('text') ? 'text' : 'reasoning';
        const open = this.parts.findLast((one) => one.type === type && 'id' in one && one.id === part.id);
        if (!open || open.type === 'tool-call') return;
        // Signatures of reasoning come with its last pieces and must go back with it.
        open.providerOptions = part.providerMetadata ?? open.providerOptions;
        if (!('delta' in part) || part.delta === '') return;
        this.begun = true;
        open.text += part.delta;
        this.emit({ type: 'model.streaming', payload: { kind: `${type}_delta`, delta: part.delta } });
        break;
      }
      case 'tool-input-start':
        this.begun = true;
        break;
      case 'tool-call': {
        this.begun = true;
        const { toolName: name, input } = part;
        const id = this.uniqueId(part.toolCallId);
        this.calls.push({ id, name, input });
        this.parts.push({
          type: 'tool-call',
          toolCallId: id,
          toolName: name,
          input: parseInput(input) ?? {},
          providerOptions: part.providerMetadata,
        });
        break;
      }
      case 'finish':
        this.usage = part.usage;
        this.finish = part.finishReason.unified;
        this.ended =
          part.finishReason.raw !== undefined || !['other', 'error'].includes(part.finishReason.unified);
        break;
      case 'error':
        throw faultOf(part.error);
    }
  }

  reply(kept: string): Reply {
    const parts = this.parts.flatMap((part): ReplyPart[] => {
      if (part.type === 'tool-call') return [part];
      const { type, text, providerOptions } = part;
      // Reasoning without text may still be a signed or sealed piece that the service wants back.
      return text === '' && !(type === 'reasoning' && providerOptions)
        ? []
        : [{ type, text, providerOptions }];
    });
    const text = kept + this.text;
    return {
      parts: kept ? [{ type: 'text', text }, ...parts.filter((part) => part.type === 'tool-call')] : parts,
      text,
      calls: this.calls,
      cutOff: this.finish === 'length',
      usage: {
        inputTokens: this.usage?.inputTokens.total ?? 0,
        outputTokens: this.usage?.outputTokens.total ?? 0,
      },
    };
  }
}

/** The arguments of a tool call, or null when they are not a JSON object. */
export function parseInput(text: string): Record<string, unknown> | null {
  try {
    const input: unknown = JSON.parse(text.trim() || '{}');
    return input && typeof input === 'object' && !Array.isArray(input)
      ? (input as Record<string, unknown>)
      : null;
  } catch {
    return null;
  }
}
