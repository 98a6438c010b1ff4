import { randomUUID } from 'node:crypto';
import { type Fields, fields, list, text } from '../values';
import type { ModelReply, Step, ToolSpec, Turn } from './turn';

export interface Tokens {
  readonly input: number;
  readonly output: number;
}

/** An event of a stream: its name, where the form has names, and its data. */
type StreamEvent = readonly [name: string | null, data: object | string];

/** One of the request forms that model endpoints speak. */
export interface Form {
  read(body: Fields): Turn;
  whole(reply: ModelReply, model: string, tokens: Tokens): object;
  stream(reply: ModelReply, model: string, tokens: Tokens): Iterable<StreamEvent>;
}

const textOf = (content: unknown): string =>
  typeof content === 'string'
    ? content
    : list(content)
        .map(fields)
        .map((part) => text(part.text))
        .filter(Boolean)
        .join('\n');

/** Where an answer had broken off, the agent asks for its rest: the order is the one before. */
const isOrder = ({ role, content }: Fields): boolean =>
  role === 'user' && !textOf(content).startsWith('（上一条回复在传输中断开了');

const parametersOf = (schema: unknown): string[] => Object.keys(fields(fields(schema).properties));

/** Small pieces, as a real model sends them. */
function* pieces(content: string): Iterable<string> {
  const chars = [...content];
  for (let at = 0; at < chars.length; at += 24) yield chars.slice(at, at + 24).join('');
}

const idOf = (prefix: string): string => `${prefix}_${randomUUID().replaceAll('-', '')}`;
const seconds = (): number => Math.floor(Date.now() / 1000);

export const chatForm: Form = {
  read(body) {
    const messages = list(body.messages).map(fields);
    const last = messages.findLastIndex(isOrder);
    const names = new Map<string, string>();
    const steps: Step[] = [];
    for (const message of messages.slice(last + 1)) {
      for (const call of list(message.tool_calls).map(fields)) {
        names.set(text(call.id), text(fields(call.function).name));
      }
      if (message.role === 'tool') {
        steps.push({ tool: names.get(text(message.tool_call_id)) ?? '', result: textOf(message.content) });
      }
    }
    const tools = list(body.tools).map((tool): ToolSpec => {
      const { name, parameters } = fields(fields(tool).function);
      return { name: text(name), parameters: parametersOf(parameters) };
    });
    return { prompt: textOf(messages[last]?.content), tools, steps };
  },

  whole({ text: content, call }, model, tokens) {
    const toolCalls = call && [
      {
        id: idOf('call'),
        type: 'function',
        function: { name: call.name, arguments: JSON.stringify(call.input) },
      },
    ];
    return {
      id: idOf('chatcmpl'),
      object: 'chat.completion',
      created: seconds(),
      model,
      choices: [
        {
          index: 0,
          message: { role: 'assistant', content, ...(toolCalls ? { tool_calls: toolCalls } : {}) },
          finish_reason: call ? 'tool_calls' : 'stop',
        },
      ],
      usage: chatUsage(tokens),
    };
  },

  *stream({ text: content, call }, model, tokens) {
    const frame = { id: idOf('chatcmpl'), object: 'chat.completion.chunk', created: seconds(), model };
    const chunk = (delta: object, finish_reason: string | null = null): StreamEvent => [
      null,
      { ...frame, choices: [{ index: 0, delta, finish_reason }] },
    ];
    yield chunk({ role: 'assistant', content: '' });
    for (const piece of pieces(content)) yield chunk({ content: piece });
    if (call) {
      const head = {
        index: 0,
        id: idOf('call'),
        type: 'function',
        function: { name: call.name, arguments: '' },
      };
      yield chunk({ tool_calls: [head] });
      for (const piece of pieces(JSON.stringify(call.input))) {
        yield chunk({ tool_calls: [{ index: 0, function: { arguments: piece } }] });
      }
    }
    yield chunk({}, call ? 'tool_calls' : 'stop');
    yield [null, { ...frame, choices: [], usage: chatUsage(tokens) }];
    yield [null, '[DONE]'];
  },
};

const chatUsage = ({ input, output }: Tokens) => ({
  prompt_tokens: input,
  completion_tokens: output,
  total_tokens: input + output,
});

export const messagesForm: Form = {
  read(body) {
    const messages = list(body.messages).map(fields);
    const hasResults = (message: Fields) =>
      list(message.content).some((part) => fields(part).type === 'tool_result');
    const last = messages.findLastIndex((message) => isOrder(message) && !hasResults(message));
    const names = new Map<string, string>();
    const steps: Step[] = [];
    for (const part of messages.slice(last + 1).flatMap((message) => list(message.content).map(fields))) {
      if (part.type === 'tool_use') names.set(text(part.id), text(part.name));
      if (part.type === 'tool_result') {
        steps.push({ tool: names.get(text(part.tool_use_id)) ?? '', result: textOf(part.content) });
      }
    }
    const tools = list(body.tools)
      .map(fields)
      .map((tool): ToolSpec => ({ name: text(tool.name), parameters: parametersOf(tool.input_schema) }));
    return { prompt: textOf(messages[last]?.content), tools, steps };
  },

  whole({ text: content, call }, model, tokens) {
    return {
      ...message(model, tokens),
      content: [
        { type: 'text', text: content },
        ...(call ? [{ type: 'tool_use', id: idOf('toolu'), name: call.name, input: call.input }] : []),
      ],
      stop_reason: call ? 'tool_use' : 'end_turn',
    };
  },

  *stream({ text: content, call }, model, tokens) {
    const event = (type: string, data: object = {}): StreamEvent => [type, { type, ...data }];
    yield event('message_start', { message: message(model, { ...tokens, output: 0 }) });
    yield event('content_block_start', { index: 0, content_block: { type: 'text', text: '' } });
    for (const piece of pieces(content)) {
      yield event('content_block_delta', { index: 0, delta: { type: 'text_delta', text: piece } });
    }
    yield event('content_block_stop', { index: 0 });
    if (call) {
      const block = { type: 'tool_use', id: idOf('toolu'), name: call.name, input: {} };
      yield event('content_block_start', { index: 1, content_block: block });
      for (const piece of pieces(JSON.stringify(call.input))) {
        yield event('content_block_delta', {
          index: 1,
          delta: { type: 'input_json_delta', partial_json: piece },
        });
      }
      yield event('content_block_stop', { index: 1 });
    }
    const delta = { stop_reason: call ? 'tool_use' : 'end_turn', stop_sequence: null };
    yield event('message_delta', { delta, usage: { output_tokens: tokens.output } });
    yield event('message_stop');
  },
};

const message = (model: string, tokens: Tokens) => ({
  id: idOf('msg'),
  type: 'message',
  role: 'assistant',
  model,
  content: [],
  stop_reason: null,
  stop_sequence: null,
  usage: { input_tokens: tokens.input, output_tokens: tokens.output },
});

export const responsesForm: Form = {
  read(body) {
    const items =
      typeof body.input === 'string' ? [{ role: 'user', content: body.input }] : list(body.input).map(fields);
    const last = items.findLastIndex(isOrder);
    const names = new Map<string, string>();
    const steps: Step[] = [];
    for (const item of items.slice(last + 1).map(fields)) {
      if (item.type === 'function_call') names.set(text(item.call_id), text(item.name));
      if (item.type === 'function_call_output') {
        steps.push({ tool: names.get(text(item.call_id)) ?? '', result: textOf(item.output) });
      }
    }
    const tools = list(body.tools)
      .map(fields)
      .filter((tool) => tool.type === 'function')
      .map((tool): ToolSpec => ({ name: text(tool.name), parameters: parametersOf(tool.parameters) }));
    return { prompt: textOf(items[last]?.content), tools, steps };
  },

  whole(reply, model, tokens) {
    return { ...response(model), status: 'completed', output: outputOf(reply), usage: responseUsage(tokens) };
  },

  *stream(reply, model, tokens) {
    const frame = response(model);
    const output = outputOf(reply);
    let sequence_number = 0;
    const event = (type: string, data: object): StreamEvent => [
      type,
      { type, sequence_number: sequence_number++, ...data },
    ];
    yield event('response.created', { response: { ...frame, status: 'in_progress', output: [] } });
    for (const [output_index, item] of output.entries()) {
      const at = { item_id: item.id, output_index };
      if (item.type === 'message') {
        yield event('response.output_item.added', {
          output_index,
          item: { ...item, status: 'in_progress', content: [] },
        });
        for (const piece of pieces(reply.text)) {
          yield event('response.output_text.delta', { ...at, content_index: 0, delta: piece, logprobs: [] });
        }
      } else {
        yield event('response.output_item.added', {
          output_index,
          item: { ...item, status: 'in_progress', arguments: '' },
        });
        for (const piece of pieces(item.arguments)) {
          yield event('response.function_call_arguments.delta', { ...at, delta: piece });
        }
        yield event('response.function_call_arguments.done', { ...at, arguments: item.arguments });
      }
      yield event('response.output_item.done', { output_index, item });
    }
    yield event('response.completed', {
      response: { ...frame, status: 'completed', output, usage: responseUsage(tokens) },
    });
  },
};

const response = (model: string) => ({
  id: idOf('resp'),
  object: 'response',
  created_at: seconds(),
  model,
  error: null,
  incomplete_details: null,
});

function outputOf({ text: content, call }: ModelReply) {
  const spoken = {
    type: 'message' as const,
    id: idOf('msg'),
    role: 'assistant',
    status: 'completed',
    content: [{ type: 'output_text', text: content, annotations: [] }],
  };
  if (!call) return [spoken];
  const called = {
    type: 'function_call' as const,
    id: idOf('fc'),
    call_id: idOf('call'),
    name: call.name,
    arguments: JSON.stringify(call.input),
    status: 'completed',
  };
  return [spoken, called];
}

const responseUsage = ({ input, output }: Tokens) => ({
  input_tokens: input,
  input_tokens_details: { cached_tokens: 0 },
  output_tokens: output,
  output_tokens_details: { reasoning_tokens: 0 },
  total_tokens: input + output,
});
