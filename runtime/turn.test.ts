import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest';
import { startProxy } from './testing/proxy';
import {
  type BuiltRuntime,
  buildForTest,
  type RuntimeRun,
  runRuntime,
  SMALL_MODEL,
} from './testing/run-runtime';
import { type ScriptedAnswer, type ScriptedModel, startScriptedModel } from './testing/scripted-model';

const KEY = 'sk-test-0123456789';

let runtime: BuiltRuntime;
let work: string;
let model: ScriptedModel;
beforeAll(async () => {
  runtime = await buildForTest();
});
afterAll(() => runtime.remove());
beforeEach(() => {
  work = mkdtempSync(join(tmpdir(), 'orvik-turn-'));
  mkdirSync(join(work, 'book'));
});
afterEach(async () => {
  await model.close();
  rmSync(work, { recursive: true, force: true });
});

async function turn(script: Parameters<typeof startScriptedModel>[0], run: Partial<RuntimeRun> = {}) {
  model = await startScriptedModel(script);
  return runRuntime(runtime, work, { baseUrl: model.baseUrl, ...run });
}

const payloads = (records: readonly { type: string; payload?: unknown }[], type: string) =>
  records.filter((record) => record.type === type).map((record) => record.payload);
const write = (file_path: string, content: string) => ({ name: 'Write', input: { file_path, content } });

test.each([
  ['openai-chat-completions', 'test-model'],
  ['anthropic-messages', 'test-model'],
  ['openai-responses', 'gpt-5'],
] as const)(
  'writes a chapter over %s and gives the reasoning back with the result',
  async (apiType, modelId) => {
    const { code, records } = await turn(
      [
        { reasoning: '先想好', text: '动笔', calls: [write('第1章.md', '雨停了。\n')] },
        { text: ['写', '完了'] },
      ],
      { apiType, modelId },
    );
    expect(code).toBe(0);
    expect(records[0]).toMatchObject({ type: 'turn.started' });
    expect(records.at(-1)).toMatchObject({
      type: 'result',
      response: '写完了',
      sessionId: records[0].sessionId,
      usage: { inputTokens: 200, outputTokens: 40 },
    });
    expect(payloads(records, 'model.streaming')).toEqual([
      { kind: 'reasoning_delta', delta: '先想好' },
      { kind: 'text_delta', delta: '动笔' },
      { kind: 'text_delta', delta: '\n\n' },
      { kind: 'text_delta', delta: '写' },
      { kind: 'text_delta', delta: '完了' },
    ]);
    expect(readFileSync(join(work, 'book/第1章.md'), 'utf8')).toBe('雨停了。\n');
    const second = JSON.stringify(model.requests[1]!.body);
    expect(second).toContain('先想好');
    expect(second).toContain('已创建');
  },
);

test('gets through a refusal, a broken answer and a silent one, and says so', async () => {
  const { code, records } = await turn([
    { refuse: { status: 429, body: { error: { code: 'SLOW_DOWN', message: '慢一点' } } } },
    { text: '雨下了', ending: 'break' },
    { text: '一夜，', ending: 'hang' },
    { text: '天亮才停。' },
  ]);
  expect(code).toBe(0);
  expect(records.at(-1)).toMatchObject({ type: 'result', response: '雨下了一夜，天亮才停。' });
  const updates = payloads(records, 'session.updated') as { type: string }[];
  expect(updates[0]).toMatchObject({
    type: 'model_retry_scheduled',
    attempt: 1,
    maxRetries: 3,
    statusCode: 429,
    reason: 'rate_limited',
    message: 'SLOW_DOWN: 慢一点',
  });
  expect(updates).toContainEqual({
    type: 'model_stream_stalled',
    idleMs: expect.any(Number),
    timeoutMs: 1500,
    attempt: 2,
    maxAttempts: 3,
  });
  expect(updates.at(-1)).toEqual({ type: 'model_request_completed' });
  expect(payloads(records, 'streamRecovery.updated')).toMatchObject([
    { retryNumber: 1, maxRetries: 2 },
    { retryNumber: 2, maxRetries: 2, failureKind: 'stream_timeout' },
  ]);
  // What the reader saw already is carried on, not written again.
  expect(model.requests[3]!.body.messages.at(-2)).toMatchObject({
    role: 'assistant',
    content: '雨下了一夜，',
  });
});

test.each<[string, ScriptedAnswer, number, object]>([
  [
    'a wrong key is not tried again',
    {
      refuse: {
        status: 401,
        body: { error: { message: `bad key ${KEY}` } },
        headers: { 'x-request-id': 't1' },
      },
    },
    1,
    { attribution: { reason: 'auth_failed', statusCode: 401, retryable: false, providerId: 'p' } },
  ],
  [
    'a service that stays down is given up',
    { refuse: { status: 503, body: '<html>busy</html>' } },
    4,
    { message: 'HTTP 503', attribution: { reason: 'server_error', statusCode: 503 } },
  ],
])('%s', async (_, answer, requests, error) => {
  const { code, records, stdout, stderr } = await turn([answer]);
  expect(code).toBe(1);
  expect(model.requests).toHaveLength(requests);
  expect(records.at(-1)).toMatchObject({ type: 'turn.failed', payload: { error } });
  expect(stdout + stderr).not.toContain(KEY);
});

test('no tool finds the key, and a command knows nothing of the fence', async () => {
  const { records, stdout } = await turn(
    [
      { calls: [{ name: 'Bash', input: { command: 'cat ../provider_config.json; env; cat key.txt' } }] },
      { calls: [{ name: 'Read', input: { file_path: 'key.txt' } }] },
      { text: '好' },
    ],
    { env: { NIMBRA_GUARD_SCRIPT: '/fence' }, cwd: keyInBook() },
  );
  expect(records.at(-1).type).toBe('result');
  expect(existsSync(join(work, 'provider_config.json'))).toBe(false);
  expect(stdout).not.toContain(KEY);
  const sent = JSON.stringify(model.requests.at(-1)!.body);
  expect(sent).not.toContain(KEY);
  expect(sent).toContain('［已隐去］');
  expect(sent).not.toContain('/fence');
});

function keyInBook(): string {
  writeFileSync(join(work, 'book/key.txt'), `key=${KEY}`);
  return join(work, 'book');
}

test('a virus scanner that holds what was written just now does not end the turn', async () => {
  const held = join(work, 'held.cjs');
  writeFileSync(
    held,
    `const fs = require('node:fs');
    const seen = new Set();
    for (const name of ['rmSync', 'appendFileSync']) {
      const act = fs[name];
      fs[name] = (file, ...rest) => {
        if (typeof file === 'number' || seen.has(file)) return act(file, ...rest);
        seen.add(file);
        throw Object.assign(new Error('held'), { code: 'EBUSY' });
      };
    }`,
  );
  const env = { NODE_OPTIONS: `--require=${JSON.stringify(held)}` };
  const { records, stderr } = await turn([{ text: '写完了' }], { env });
  expect(records.at(-1), stderr).toMatchObject({ type: 'result', response: '写完了' });
});

test('a session goes on where it stood, also after a turn that was cut off, but only with its own model', async () => {
  const first = await turn([{ text: '记住了' }], { prompt: '主角叫林晚' });
  const { sessionId } = first.records[0];
  const file = join(work, 'data/sessions', `${sessionId}.jsonl`);
  const call = { type: 'tool-call', toolCallId: 'lost', toolName: 'Read', input: {} };
  writeFileSync(file, `${JSON.stringify({ message: { role: 'assistant', content: [call] } })}\n{"mess`, {
    flag: 'a',
  });
  await model.close();

  const second = await turn([{ text: '林晚' }], { prompt: '主角叫什么', resumeSessionId: sessionId });
  expect(second.records[0].sessionId).toBe(sessionId);
  const roles = model.requests[0]!.body.messages.map((message: { role: string }) => message.role);
  expect(roles).toEqual(['system', 'user', 'assistant', 'assistant', 'tool', 'assistant', 'user']);
  await model.close();

  const other = await turn([{ text: '？' }], { resumeSessionId: sessionId, modelId: 'another' });
  expect(other).toMatchObject({ code: 1, stderr: expect.stringContaining('属于另一个助手') });
  expect(model.requests).toHaveLength(0);
  await model.close();

  rmSync(file);
  const fresh = await turn([{ text: '好' }], { resumeSessionId: sessionId });
  expect(fresh).toMatchObject({ code: 0, stderr: expect.stringContaining('Orvik Built-in') });
  expect(fresh.records[0].sessionId).not.toBe(sessionId);
});

test.each([
  ['openai-chat-completions', 'test-model'],
  ['anthropic-messages', 'test-model'],
  ['openai-responses', 'gpt-5'],
] as const)(
  'a service over %s that wants all reasoning back gets it in the next turn, too',
  async (apiType, modelId) => {
    const script = [{ reasoning: '先看设定', calls: [write('a.md', '雨')] }, { text: '好' }];
    const { records } = await turn(script, { apiType, modelId });
    await model.close();
    await turn([{ text: '嗯' }], { apiType, modelId, resumeSessionId: records[0].sessionId });
    expect(JSON.stringify(model.requests[0]!.body)).toContain('先看设定');
  },
);

test('an order that was not answered goes out once, and a signed call keeps its signature', async () => {
  const { records } = await turn([{ text: '好' }], { prompt: '你好' });
  await model.close();
  const { sessionId } = records[0];
  const call = { toolCallId: 'c9', toolName: 'Read' };
  const order = { role: 'user', content: [{ type: 'text', text: '写第二章' }] };
  const messages = [
    {
      role: 'assistant',
      // As earlier versions stored it.
      content: [
        { type: 'tool-call', ...call, input: {}, providerOptions: { orvik: { thoughtSignature: 's1' } } },
      ],
    },
    { role: 'tool', content: [{ type: 'tool-result', ...call, output: { type: 'text', value: '雨' } }] },
    ...[{ ...order, content: [{ type: 'text', text: '先看设定' }] }, order, order],
  ];
  const lines = messages.map((message) => `${JSON.stringify({ message })}\n`).join('');
  writeFileSync(join(work, 'data/sessions', `${sessionId}.jsonl`), lines, { flag: 'a' });
  await turn([{ text: '嗯' }], { prompt: '写第二章', resumeSessionId: sessionId });
  const sent = model.requests[0]!.body.messages;
  // Some services refuse a message right behind a tool's result. In one message, both orders would be carried out.
  const silence = { role: 'assistant', content: '（没有回复。）' };
  expect(sent.slice(-5)).toMatchObject([
    { role: 'tool' },
    silence,
    { role: 'user', content: '先看设定' },
    silence,
    { role: 'user', content: '写第二章' },
  ]);
  expect(sent.at(-6).tool_calls[0].extra_content).toEqual({ google: { thought_signature: 's1' } });
});

test('a chapter that its author changed between two turns is not replaced unread', async () => {
  const chapter = join(work, 'book/第1章.md');
  const first = await turn([{ calls: [write('第1章.md', '雨。\n')] }, { text: '写好了' }]);
  await model.close();
  writeFileSync(chapter, '雨。\n作者加的。\n');
  await turn([{ calls: [write('第1章.md', '雪。\n')] }, { text: '好' }], {
    resumeSessionId: first.records[0].sessionId,
  });
  expect(readFileSync(chapter, 'utf8')).toBe('雨。\n作者加的。\n');
  expect(model.requests[1]!.body.messages.at(-1).content).toContain('重新读');
});

test('a task longer than the window keeps its beginning and its end', async () => {
  const task = join(work, 'instructions.md');
  writeFileSync(task, `写第三章。${'风'.repeat(20_000)}把结果写入 正文/003.md`);
  await turn([{ text: '好' }], { attachments: [task], manual: SMALL_MODEL });
  const [, { text }] = model.requests[0]!.body.messages[1].content;
  expect(text).toMatch(/写第三章。风+\n……\n风+把结果写入 正文\/003\.md/);
});

test('a long turn stays within the window and keeps the author’s own words', async () => {
  writeFileSync(join(work, 'book/长.md'), '风'.repeat(3_000));
  const read = { name: 'Read', input: { file_path: '长.md' } };
  const { records } = await turn(
    ({ body }, index) => {
      if (!body.tools) return { text: '摘要：读过几遍长文' };
      const inputTokens = JSON.stringify(body).length;
      return index < 12 ? { text: '想'.repeat(900), calls: [read], inputTokens } : { text: '读完了' };
    },
    { manual: SMALL_MODEL, prompt: '把长文读十遍，主角叫林晚' },
  );
  expect(records.at(-1)).toMatchObject({ type: 'result', response: '读完了' });
  const sizes = model.requests.map(({ body }) => JSON.stringify(body.messages).length);
  expect(Math.max(...sizes)).toBeLessThan(11_000);
  const last = JSON.stringify(model.requests.at(-1)!.body);
  expect(last).toContain('摘要：读过几遍长文');
  expect(last).toContain('主角叫林晚');
  expect(model.requests[0]!.body).toMatchObject({ reasoning_effort: 'high', max_tokens: 1000 });
});

test('a window that is smaller than it was taken for is kept to once the service says so', async () => {
  let answers = 0;
  const { records } = await turn(({ body }) => {
    if (JSON.stringify(body.messages).length > 8_000) {
      return {
        refuse: { status: 400, body: { error: { message: 'maximum context length is 8000 tokens' } } },
      };
    }
    if (!body.tools) return { text: '摘要：想过了' };
    return ++answers < 6 ? { text: '想'.repeat(2_000), calls: [{ name: 'LS', input: {} }] } : { text: '好' };
  });
  expect(records.at(-1)).toMatchObject({ type: 'result', response: '好' });
});

test.each([
  ['anthropic-messages', 'cache_control'],
  ['openai-chat-completions', 'stream_options'],
  ['openai-chat-completions', 'max_tokens'],
] as const)('a service over %s that does not like %s gets plain requests', async (apiType, field) => {
  const { records } = await turn(
    ({ body }, index) => {
      if (JSON.stringify(body).includes(field)) {
        return { refuse: { status: 422, body: { error: { message: 'Extra inputs are not permitted' } } } };
      }
      return index === 1 ? { calls: [write('a.md', '雨')] } : { text: '好' };
    },
    { apiType, modelId: 'qwen-plus' },
  );
  expect(model.requests).toHaveLength(3);
  expect(records.at(-1)).toMatchObject({ type: 'result', response: '好' });
});

test('an answer that broke off keeps what was thought before it', async () => {
  const script = [{ reasoning: '要写雪', text: '雪夜，', ending: 'break' } as const, { text: '门响了。' }];
  const { records } = await turn(script);
  await model.close();
  await turn([{ text: '嗯' }], { resumeSessionId: records[0].sessionId });
  const [, , said] = model.requests[0]!.body.messages;
  expect(said).toEqual({ role: 'assistant', content: '雪夜，门响了。', reasoning_content: '要写雪' });
});

test('an answer that ends at the output limit goes on, and an empty one is asked for again', async () => {
  const onlyThought = { reasoning: '想太久', cutOff: true };
  const { records } = await turn([{ text: '前半，', cutOff: true }, onlyThought, {}, { text: '后半。' }]);
  expect(records.at(-1)).toMatchObject({ type: 'result', response: '前半，后半。' });
  expect(model.requests).toHaveLength(4);
  // Services refuse reasoning that led to nothing.
  expect(JSON.stringify(model.requests[2]!.body)).not.toContain('想太久');
});

test('requests go through the proxy that the system names', async () => {
  model = await startScriptedModel([{ text: '好' }]);
  const proxy = await startProxy(model.baseUrl);
  const run = { baseUrl: 'http://model.example/v1', env: { HTTP_PROXY: proxy.url } };
  const { records } = await runRuntime(runtime, work, run);
  proxy.close();
  expect(records.at(-1)).toMatchObject({ type: 'result', response: '好' });
  expect(proxy.asked).toEqual(['model.example:80']);
});

test('attachments come along as text, as pictures and videos, or with a word on why not', async () => {
  const files = {
    'instructions.md': '写第三章',
    'cover.png': 'PNG',
    'street.mp4': 'MP4',
    'outline.pdf': 'PDF',
    'archive.zip': 'PK\0\0\xff',
  };
  const attachments = Object.entries(files).map(([name, text]) => {
    writeFileSync(join(work, name), text, 'latin1');
    return join(work, name);
  });
  writeFileSync(attachments[0]!, files['instructions.md']);
  const manual = { ...SMALL_MODEL, supportsImage: true, supportsVideo: true };
  await turn([{ text: '好' }], { attachments, manual });
  const { content } = model.requests[0]!.body.messages[1];
  expect(content).toEqual([
    { type: 'text', text: '开始' },
    { type: 'text', text: expect.stringContaining('写第三章') },
    { type: 'image_url', image_url: { url: 'data:image/png;base64,UE5H' } },
    { type: 'video_url', video_url: { url: 'data:video/mp4;base64,TVA0' } },
    { type: 'text', text: expect.stringContaining('不支持这种文件') },
    { type: 'text', text: expect.stringContaining('读不出文字内容') },
  ]);
});

test('what a model may not do is answered, and the turn goes on', async () => {
  const calls = [
    { name: 'Bash', input: { command: 'touch made' } },
    { name: 'AskUserQuestion', input: { question: '？' } },
    { name: 'Write', input: '{"file_path": "a.md", "content": "断在这' },
  ];
  const { records } = await turn([{ calls }, { text: '好' }], { disallowedTools: ['Bash'] });
  expect(records.at(-1)).toMatchObject({ type: 'result', response: '好' });
  const offered = model.requests[0]!.body.tools.map(
    (tool: { function: { name: string } }) => tool.function.name,
  );
  expect(offered).not.toContain('Bash');
  const answers = model.requests[1]!.body.messages.slice(-3).map(
    ({ content }: { content: string }) => content,
  );
  expect(answers).toEqual([
    expect.stringContaining('不能使用工具 Bash'),
    expect.stringContaining('没有人能回答'),
    expect.stringContaining('截断'),
  ]);
  expect(existsSync(join(work, 'book/made'))).toBe(false);
});

test('a hook that crashes lets no tool run', async () => {
  const home = join(work, 'home');
  mkdirSync(join(home, '.orvik/cli'), { recursive: true });
  const hooks = [{ type: 'process', command: process.execPath, args: ['-e', 'process.exit(1)'] }];
  const config = { hooks: { enabled: true, timeoutMs: 15_000, events: { PreToolUse: [{ hooks }] } } };
  writeFileSync(join(home, '.orvik/cli/config.json'), JSON.stringify(config));
  const { records } = await turn([{ calls: [write('a.md', 'x')] }, { text: '没写成' }], { home });
  expect(records.at(-1)).toMatchObject({ type: 'result', response: '没写成' });
  expect(payloads(records, 'session.updated')).toContainEqual({
    hookEventName: 'PreToolUse',
    outcome: 'blocked',
    toolCallId: 'c1',
    blockReason: expect.stringContaining('工具没有执行'),
  });
  expect(existsSync(join(work, 'book/a.md'))).toBe(false);
});

test('a turn that is to be fenced in does not begin without its fence', async () => {
  const env = { NIMBRA_GUARD_ROOT: join(work, 'book') };
  const { records } = await turn([{ calls: [write('a.md', 'x')] }, { text: '写好了' }], { env });
  expect(records.at(-1)).toMatchObject({ type: 'turn.failed' });
  expect(existsSync(join(work, 'book/a.md'))).toBe(false);
});
