import type { LanguageModelV3ToolResultPart } from '@ai-sdk/provider';
import { messageOf } from '../common/errors';
import type { CommandLine } from './command-line';
import { ContextWindow, estimateTokens } from './context-window';
import { ModelFault } from './fault';
import { askHooks, type Hooks } from './hooks';
import type { Emit, Usage } from './output';
import { instructionsFor, userMessage } from './prompt';
import { parseInput, type Reply, type Requester, requestReply, type ToolCall } from './request';
import type { Message, Session } from './session';
import type { ModelSettings } from './settings';
import { type ToolSet, toolsFor } from './tools';
import type { Tool, ToolContext } from './tools/tool';

export interface Turn {
  readonly command: CommandLine;
  readonly settings: ModelSettings;
  readonly session: Session;
  readonly requester: Requester;
  readonly hooks: Hooks;
  readonly tools: ToolContext;
  readonly redact: (text: string) => string;
}

export interface TurnResult {
  readonly response: string;
  readonly usage: Usage;
}

/** How often in a row an answer may end at the output limit without getting anywhere. */
const MAX_CUT_OFFS = 5;
const GO_ON = '（上一条回复到了长度上限。请直接接着往下，不要重复。要写进文件的长内容，分几次写。）';

const SUMMARY_PROMPT = [
  '下面是一段写作助手与作者的对话记录。请压缩成一份摘要，让助手只凭它就能把任务做完：',
  '作者的要求和偏好（原话要紧的照录）、已经做完的事和改过的文件、读到的关键设定与情节、还没做的事。只输出摘要。',
].join('');

/** Asks the model, runs the tools that it calls, and so on until it has nothing more to do. */
export async function runTurn(turn: Turn): Promise<TurnResult> {
  const { command, settings, session, requester } = turn;
  const { emit, limits } = requester;
  const tools = toolsFor(command.mode, command.disallowed);
  const system: Message = { role: 'system', content: instructionsFor(command, new Date()) };
  const window = new ContextWindow(settings);
  const fixed = estimateTokens(JSON.stringify([system, tools.offered]));
  session.add(await userMessage(command, settings, (window.room - fixed) * 0.8));

  const usage = { inputTokens: 0, outputTokens: 0 };
  const count = (reply: Reply) => {
    usage.inputTokens += reply.usage.inputTokens;
    usage.outputTokens += reply.usage.outputTokens;
    // After each request, so that a turn which is stopped has counted what it used.
    emit({ type: 'turn.completed', payload: { usage: reply.usage } });
  };
  const summarise = async (transcript: string) => {
    const quiet: Emit = (record) => {
      if (record.type !== 'model.streaming') emit(record);
    };
    const ask = `${SUMMARY_PROMPT}\n\n<对话记录>\n${transcript}\n</对话记录>`;
    const prompt: Message[] = [{ role: 'user', content: [{ type: 'text', text: ask }] }];
    const reply = await requestReply({ ...requester, emit: quiet }, prompt, []);
    count(reply);
    return reply.text;
  };
  const condense = async (tighter: boolean) => {
    const fitted = await window.fit(session.messages, fixed, summarise, tighter);
    if (fitted !== session.messages) session.replace(fitted);
  };
  const ask = async (): Promise<Reply> => {
    await condense(false);
    const prompt = () => [system, ...session.messages];
    try {
      return await requestReply(requester, prompt(), tools.offered);
    } catch (error) {
      if (!(error instanceof ModelFault && error.exceedsContext)) throw error;
      await condense(true);
      return requestReply(requester, prompt(), tools.offered);
    }
  };

  let response = '';
  let cutOffs = 0;
  for (let step = 0; step < limits.steps; step++) {
    const reply = await ask();
    count(reply);
    window.learn([system, ...session.messages], tools.offered, reply.usage.inputTokens);
    if (reply.parts.length > 0) session.add({ role: 'assistant', content: [...reply.parts] });
    // The parts of an answer that was continued belong together; what was said between tool calls does not.
    response = cutOffs > 0 ? response + reply.text : reply.text || response;
    if (reply.calls.length > 0) {
      cutOffs = 0;
      session.add({ role: 'tool', content: await runCalls(reply.calls, tools, turn) });
      continue;
    }
    if (!reply.cutOff || ++cutOffs > MAX_CUT_OFFS) return { response, usage };
    session.add({ role: 'user', content: [{ type: 'text', text: GO_ON }] });
  }
  throw new ModelFault(`这一轮已经走了 ${limits.steps} 步还没有做完，先停下来`, {
    reason: 'step_limit',
    retryable: true,
  });
}

/** Runs calls in order; neighbours that only look run at once. */
async function runCalls(calls: readonly ToolCall[], tools: ToolSet, turn: Turn) {
  const { emit } = turn.requester;
  for (const { id, name, input } of calls) {
    const payload = { kind: 'scheduled', toolCallId: id, toolName: name, input: parseInput(input) ?? {} };
    emit({ type: 'tool.updated', payload });
  }
  const results: LanguageModelV3ToolResultPart[] = [];
  for (let at = 0; at < calls.length; ) {
    const looks = (call: ToolCall | undefined) => Boolean(call && tools.find(call.name)?.looksOnly);
    let end = at + 1;
    while (looks(calls[at]) && looks(calls[end])) end++;
    results.push(...(await Promise.all(calls.slice(at, end).map((call) => runCall(call, tools, turn)))));
    at = end;
  }
  return results;
}

async function runCall(call: ToolCall, tools: ToolSet, turn: Turn): Promise<LanguageModelV3ToolResultPart> {
  const { redact, hooks, requester } = turn;
  const { id: toolCallId, name: toolName } = call;
  const answer = (type: 'text' | 'error-text', value: string): LanguageModelV3ToolResultPart => ({
    type: 'tool-result',
    toolCallId,
    toolName,
    output: { type, value },
  });
  const updated = (kind: string, result?: object) =>
    requester.emit({
      type: 'tool.updated',
      payload: { kind, toolCallId, toolName, ...(result && { result }) },
    });
  try {
    const [tool, input] = readCall(call, tools);
    const event = { tool_name: toolName, tool_input: input, cwd: turn.command.cwd };
    const reason = await askHooks(hooks, event);
    if (reason !== null) {
      const blocked = {
        hookEventName: 'PreToolUse',
        outcome: 'blocked',
        toolCallId,
        blockReason: redact(reason),
      };
      requester.emit({ type: 'session.updated', payload: blocked });
      return answer('error-text', redact(reason));
    }
    updated('started');
    const { content, display } = await tool.run(input, turn.tools);
    updated('result', { success: true, content: redact(content), display });
    return answer('text', redact(content));
  } catch (error) {
    const message = redact(messageOf(error));
    updated('result', { success: false, error: message });
    return answer('error-text', message);
  }
}

/** The tool and its arguments, in the one form that both the hooks and the tool see. */
function readCall({ name, input }: ToolCall, tools: ToolSet): [Tool, Record<string, unknown>] {
  const tool = tools.find(name);
  if (!tool) throw new Error(`这一轮不能使用工具 ${name}`);
  const given = parseInput(input);
  if (!given) throw new Error('工具参数不是完整的 JSON，可能是内容太长被截断了：请分几次写');
  const parsed = tool.input.safeParse(given);
  if (parsed.success) return [tool, parsed.data];
  const issues = parsed.error.issues.map(({ path, message }) => `${path.join('.')}: ${message}`);
  throw new Error(`工具参数不对：${issues.join('；')}`);
}
