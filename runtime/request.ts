import { setTimeout as wait } from 'node:timers/promises';
import type {
  LanguageModelV3FunctionTool,
  LanguageModelV3Prompt,
  LanguageModelV3ReasoningPart,
} from '@ai-sdk/provider';
import { Answer, type Reply } from './answer';
import { faultOf, ModelFault } from './fault';
import type { Model } from './model';
import type { Emit } from './output';
import type { Limits } from './settings';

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
  /** Set when the service has refused more than a plain request; it would refuse it each time. */
  plain: boolean;
}

const LONGEST_ASKED_WAIT_MS = 120_000;

/**
 * Asks the model until it has answered in full. A request that fails before anything arrived is sent again after a
 * while; an answer that breaks off is taken up where it broke. Both are reported, and both end some time.
 */
export async function requestReply(
  requester: Requester,
  prompt: LanguageModelV3Prompt,
  tools: readonly LanguageModelV3FunctionTool[],
): Promise<Reply> {
  const { emit, callIds } = requester;
  const patience = new Patience(requester);
  /** Text of broken answers, which the reader has seen already. */
  let kept = '';
  const thoughts: LanguageModelV3ReasoningPart[] = [];
  for (;;) {
    const answer = new Answer(emit, callIds);
    const fault = await ask(requester, answer, continued(prompt, kept, thoughts), tools, patience);
    if (!fault) return answer.reply(kept, thoughts);
    if (fault.isRefusal && !requester.plain) {
      requester.plain = true;
      continue;
    }
    kept += answer.text;
    thoughts.push(...answer.thoughts);
    await patience.after(fault, answer.begun);
  }
}

const CONTINUE =
  '（上一条回复在传输中断开了。请从断开的地方直接接着写，不要重复已经写出的内容，也不要提到中断。）';

function continued(
  prompt: LanguageModelV3Prompt,
  kept: string,
  thoughts: readonly LanguageModelV3ReasoningPart[],
): LanguageModelV3Prompt {
  if (kept.trim() === '') return prompt;
  return [
    ...prompt,
    // Some services refuse what a thinking model has said without its thoughts.
    { role: 'assistant', content: [...thoughts, { type: 'text', text: kept }] },
    { role: 'user', content: [{ type: 'text', text: CONTINUE }] },
  ];
}

/** One request; gives what went wrong, or null once `answer` is whole. */
async function ask(
  { model, limits, emit, pulse, plain }: Requester,
  answer: Answer,
  prompt: LanguageModelV3Prompt,
  tools: readonly LanguageModelV3FunctionTool[],
  patience: Patience,
): Promise<ModelFault | null> {
  const watch = watchStream(pulse, limits, (idleMs) => patience.reportSilence(idleMs));
  try {
    const { stream } = await model.language(plain).doStream({
      prompt,
      ...(tools.length > 0 ? { tools: [...tools] } : {}),
      abortSignal: watch.signal,
      ...model.extras(prompt, plain),
    });
    for await (const part of stream) answer.take(part);
  } catch (error) {
    if (!watch.stalled) return faultOf(error);
    return new ModelFault('助手服务长时间没有数据', { reason: STALLED, retryable: true });
  } finally {
    watch.stop();
  }
  if (!answer.ended) {
    return new ModelFault('回复没有结束标记就断开了', { reason: 'stream_ended_early', retryable: true });
  }
  emit({ type: 'session.updated', payload: { type: 'model_request_completed' } });
  if (!answer.isFiltered) return null;
  const message = '助手服务的内容审查中断了这次回复，请调整内容或换一个助手';
  return new ModelFault(message, { reason: 'content_filter', retryable: false });
}

const STALLED = 'stream_timeout';

/** Decides how often and how soon a request is made again, and says so. */
class Patience {
  private retries = 0;
  private recoveries = 0;

  constructor(private readonly requester: Requester) {}

  reportSilence(idleMs: number): void {
    const { limits, emit } = this.requester;
    const payload = {
      type: 'model_stream_stalled',
      idleMs,
      timeoutMs: limits.stallTimeoutMs,
      attempt: this.recoveries + 1,
      maxAttempts: limits.streamRecoveries + 1,
    };
    emit({ type: 'session.updated', payload });
  }

  /** Waits until the next attempt, or throws the fault when there shall be none. */
  async after(fault: ModelFault, answerBegan: boolean): Promise<void> {
    if (!fault.kind.retryable) throw fault;
    await (answerBegan || fault.kind.reason === STALLED ? this.recover(fault) : this.retry(fault));
  }

  private async recover(fault: ModelFault): Promise<void> {
    const { limits, emit } = this.requester;
    if (++this.recoveries > limits.streamRecoveries) throw fault;
    const payload = {
      retryNumber: this.recoveries,
      maxRetries: limits.streamRecoveries,
      message: fault.message,
      failureKind: fault.kind.reason,
    };
    emit({ type: 'streamRecovery.updated', payload });
    await wait(Math.min(limits.longestRetryMs, limits.firstRetryMs * this.recoveries));
  }

  private async retry(fault: ModelFault): Promise<void> {
    const { limits, emit } = this.requester;
    if (++this.retries > limits.requestRetries) throw fault;
    const { statusCode, reason, retryAfterMs } = fault.kind;
    const doubled = Math.min(limits.longestRetryMs, limits.firstRetryMs * 2 ** (this.retries - 1));
    const delayMs = Math.min(retryAfterMs ?? doubled, LONGEST_ASKED_WAIT_MS);
    const payload = {
      type: 'model_retry_scheduled',
      attempt: this.retries,
      maxRetries: limits.requestRetries,
      delayMs,
      statusCode,
      reason,
      message: fault.message,
    };
    emit({ type: 'session.updated', payload });
    await wait(delayMs);
  }
}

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
