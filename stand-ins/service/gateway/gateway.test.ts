import { createAnthropic } from '@ai-sdk/anthropic';
import { createOpenAI } from '@ai-sdk/openai';
import { createOpenAICompatible } from '@ai-sdk/openai-compatible';
import { generateText, type LanguageModel, stepCountIs, streamText, tool } from 'ai';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { z } from 'zod';
import { Bench, type TestDevice } from '../testing';
import { contentFor, fileToWrite } from './sample-model';

let bench: Bench;
let desk: TestDevice;
let apiKey: string;
let baseURL: string;

beforeEach(async () => {
  bench = new Bench();
  await bench.start();
  desk = await bench.signIn('a@example.com');
  apiKey = (await desk.call('POST', '/api/v1/agent-gateway/keys', { forThisDevice: true })).data.key;
  baseURL = `${bench.service.url}/api/gateway/v1`;
});
afterEach(() => bench.remove());

const open: Readonly<Record<string, () => LanguageModel>> = {
  chat: () =>
    createOpenAICompatible({ name: 'gateway', baseURL, apiKey, includeUsage: true })('sample-writer'),
  messages: () => createAnthropic({ baseURL, apiKey })('sample-writer-messages'),
  responses: () => createOpenAI({ baseURL, apiKey }).responses('sample-writer-responses'),
};
const ORDER =
  '# 任务：写第 3 章\n只做一件事，**直接写入这个工作区的文件**：\n`正文/第003章.md`\n\n1. 字数约 800 字。';

for (const form of Object.keys(open)) {
  test(`an agent that speaks the ${form} form gets its file written, streamed or whole`, async () => {
    const written: { file_path: string; content: string }[] = [];
    const tools = {
      Write: tool({
        description: 'writes a file',
        inputSchema: z.object({ file_path: z.string(), content: z.string() }),
        execute: async (input) => {
          written.push(input);
          return 'ok';
        },
      }),
    };
    const limits = { stopWhen: stepCountIs(4), maxRetries: 0, maxOutputTokens: 4096 };
    const request = { model: open[form]!(), prompt: ORDER, tools, ...limits };
    const whole = await generateText(request);
    const streamed = streamText(request);
    for (const reply of [whole.text, await streamed.text]) expect(reply).toContain('示例模型');
    expect(written).toHaveLength(2);
    expect(written[1]).toEqual(written[0]);
    expect(written[0]!.file_path).toBe('正文/第003章.md');
    expect(written[0]!.content.length).toBeGreaterThan(800);
    expect((await streamed.totalUsage).outputTokens).toBeGreaterThan(500);
  });
}

test('requests of a task count against its session, and a new key for the device ends the old one', async () => {
  const session = bench.service.ctx.gateway.openSession(desk.accountId, 'task');
  const ask = (key: string, path = `/s/${session}`) =>
    fetch(`${baseURL}${path}/chat/completions`, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json', Authorization: `Bearer ${key}` },
      body: JSON.stringify({ model: 'sample-writer', messages: [{ role: 'user', content: '你好' }] }),
    });
  expect((await ask(apiKey)).status).toBe(200);
  expect(bench.service.ctx.gateway.sessionUsage(session).trafficBytes).toBeGreaterThan(100);
  expect((await ask(apiKey, '/s/unknown')).status).toBe(404);

  const next = (await desk.call('POST', '/api/v1/agent-gateway/keys', { forThisDevice: true })).data;
  expect([(await ask(apiKey)).status, (await ask(next.key)).status]).toEqual([401, 200]);
  const { data } = await desk.call('GET', '/api/v1/agent-gateway/keys');
  expect(data.map((key: { active: boolean }) => key.active)).toEqual([false, true]);
  expect(JSON.stringify(data)).not.toContain(next.key);
  const usage = (await desk.call('GET', '/api/v1/agent-gateway/usage?days=2')).data.days;
  expect(usage.map((day: { requests: number }) => day.requests)).toEqual([0, 2]);
});

test('a sixth assistant has to wait for one of the five to end', () => {
  const { gateway } = bench.service.ctx;
  const sessions = [1, 2, 3, 4, 5].map((task) => gateway.openSession(desk.accountId, String(task)));
  expect(() => gateway.openSession(desk.accountId, '6')).toThrow('正在进行的云端助手已达上限');
  gateway.closeSession(sessions[0]!);
  gateway.openSession(desk.accountId, '6');
});

test('the cover model draws a picture of the size that was asked for', async () => {
  const response = await fetch(`${baseURL}/images/generations`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', Authorization: `Bearer ${apiKey}` },
    body: JSON.stringify({ model: 'sample-cover', prompt: '雨巷', n: 1, size: '64x96' }),
  });
  const [{ b64_json }] = (await response.json()).data;
  const picture = Buffer.from(b64_json, 'base64');
  expect([picture.readUInt32BE(16), picture.readUInt32BE(20)]).toEqual([64, 96]);
});

test.each([
  [
    '请把这一步的产物（Markdown 正文）原样写入这个工作区的文件：`立项规划/第1步-定位.md`。',
    '立项规划/第1步-定位.md',
  ],
  [
    '读 `设定/世界.md`。\n## 格式（严格照抄结构，写入 `立项规划/锚点卡.md`，覆盖原文件）',
    '立项规划/锚点卡.md',
  ],
  ['请润色 `正文/第001章.md` 的第二段', null],
])('the file that %j asks for', (prompt, path) => {
  expect(fileToWrite(prompt)).toBe(path);
});

test.each([
  [
    `{ "chapter": 3, "verdict": "pass 或 revise（有 bad 级问题必须 revise）",
       "observations": [{ "severity": "bad|warn", "title": "一句话问题" }] }`,
    { chapter: 3, verdict: 'pass', observations: [] },
  ],
  [
    `{ "hooks": [{ "title": "伏笔名（≤20 字）", "plantChapter": 计划埋在第几章（整数）, "dueChapter": 打算第几章收（整数） }],
       "thrills": [{ "level": "小|中|大" }] }`,
    { hooks: [{ title: '示例内容', plantChapter: 3, dueChapter: 13 }], thrills: [{ level: '小' }] },
  ],
  [
    `{ "summary": "≤120 字摘要",
       "hookOps": {
         "upsert": [{ "hookId": "已有伏笔的 id", "dueChapter": 仅 defer 时填：新的建议回收章号（整数）；其他情况省略 }]
       },
       "progress": { "advance": "main|side|none", "node": "N2 或 null" }, "emotion": { "tone": "压|扬", "level": 1 } }`,
    {
      summary: '示例内容',
      hookOps: { upsert: [] },
      progress: { advance: 'main', node: 'N2' },
      emotion: { tone: '压', level: 1 },
    },
  ],
])('the sample model fills the form that the prompt shows: %s', (form, filled) => {
  const prompt = `把下面这份 JSON 原样写入\n\`\`\`json\n${form}\n\`\`\``;
  expect(JSON.parse(contentFor('a.json', prompt))).toEqual(filled);
});

test('the sample model answers for each chapter of a batch', () => {
  const form = '{ "chapters": [{ "chapter": 7, "summary": "≤120 字摘要" }] }';
  const prompt = `\`\`\`json\n${form}\n\`\`\`\n需要给出的章：第 7、9 章。`;
  expect(JSON.parse(contentFor('a.json', prompt))).toEqual({
    chapters: [7, 9].map((chapter) => ({ chapter, summary: '示例内容' })),
  });
});
