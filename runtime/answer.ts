import type {
  LanguageModelV3ReasoningPart,
  LanguageModelV3StreamPart,
  LanguageModelV3TextPart,
  LanguageModelV3ToolCallPart,
  LanguageModelV3Usage,
} from '@ai-sdk/provider';
import { faultOf } from './fault';
import type { Emit, Usage } from './output';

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

type Metadata = LanguageModelV3TextPart['providerOptions'];

/** Collects the parts of one answer and hands the text on as it comes. */
export class Answer {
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

  /** What was thought, as far as it bears no seal: a sealed thought belongs to its own answer alone. */
  get thoughts(): LanguageModelV3ReasoningPart[] {
    return this.parts.flatMap((part) =>
      part.type === 'reasoning' && part.text !== '' && !part.providerOptions
        ? [{ type: part.type, text: part.text }]
        : [],
    );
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

  /** The whole answer, with what broken ones before it had said and thought. */
  reply(kept: string, thoughts: readonly LanguageModelV3ReasoningPart[]): Reply {
    const text = kept + this.text;
    const parts = this.parts.flatMap((part): ReplyPart[] => {
      if (part.type === 'tool-call') return [part];
      const { type, text, providerOptions } = part;
      // Reasoning without text may be a signed or sealed piece that the service wants back; blank text it refuses.
      const counts = type === 'text' ? text.trim() !== '' : text !== '' || providerOptions !== undefined;
      return counts ? [{ type, text, providerOptions }] : [];
    });
    const of = (type: ReplyPart['type']) => parts.filter((part) => part.type === type);
    return {
      parts: kept.trim()
        ? [...thoughts, ...of('reasoning'), { type: 'text', text }, ...of('tool-call')]
        : parts,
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
