import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { ApiType } from '../../../common/records/provider';
import { type BuiltRuntime, buildForTest, runRuntime } from '../../../runtime/testing/run-runtime';
import { Bench } from '../testing';

const bench = new Bench();
let runtime: BuiltRuntime;
let apiKey: string;

beforeAll(async () => {
  runtime = await buildForTest();
  await bench.start();
  const desk = await bench.signIn('a@example.com');
  apiKey = (await desk.call('POST', '/api/v1/agent-gateway/keys', { forThisDevice: true })).data.key;
});
afterAll(async () => {
  runtime.remove();
  await bench.remove();
});

test.each<[ApiType, string]>([
  ['openai-chat-completions', 'sample-writer'],
  ['anthropic-messages', 'sample-writer-messages'],
  ['openai-responses', 'sample-writer-responses'],
])('the agent runtime writes a chapter over %s', async (apiType, modelId) => {
  const work = mkdtempSync(join(tmpdir(), 'agent-'));
  try {
    const baseUrl = `${bench.service.url}/api/gateway/v1`;
    const prompt = '# 任务：写第 1 章\n**直接写入这个工作区的文件**：\n`正文/第001章.md`\n1. 字数约 600 字。';
    const { records, stderr } = await runRuntime(runtime, work, {
      baseUrl,
      apiType,
      modelId,
      apiKey,
      prompt,
    });
    expect(records.at(-1), stderr).toMatchObject({
      type: 'result',
      response: expect.stringContaining('已写入'),
    });
    expect(readFileSync(join(work, 'book/正文/第001章.md'), 'utf8')).toMatch(
      /^# 第1章\n\n（以下是示例模型写的样文/,
    );
  } finally {
    rmSync(work, { recursive: true, force: true });
  }
});

test('a long task that comes as an attachment is done, and a write that was refused is told', async () => {
  const work = mkdtempSync(join(tmpdir(), 'agent-'));
  try {
    const task = join(work, 'instructions.md');
    const run = async (path: string) => {
      writeFileSync(task, `你是短篇编辑。请写进工作区文件 \`${path}\`\n${'雨。'.repeat(8_000)}`);
      const { records } = await runRuntime(runtime, work, {
        baseUrl: `${bench.service.url}/api/gateway/v1`,
        apiType: 'openai-chat-completions',
        apiKey,
        modelId: 'sample-writer',
        prompt: '请完整阅读附件 instructions.md 中的任务说明，并严格按其执行。',
        attachments: [task],
      });
      return records.at(-1).response;
    };
    expect(await run('自检.json')).toContain('已写入');
    expect(JSON.parse(readFileSync(join(work, 'book/自检.json'), 'utf8'))).toHaveProperty('verdict');
    mkdirSync(join(work, 'book/目录.json'));
    expect(await run('目录.json')).toMatch(/^没能写入文件/);
  } finally {
    rmSync(work, { recursive: true, force: true });
  }
});

test('a chapter that repeats its first paragraph is revised there', async () => {
  const work = mkdtempSync(join(tmpdir(), 'agent-'));
  try {
    const chapter = join(work, 'book/正文/第001章.md');
    mkdirSync(join(work, 'book/正文'), { recursive: true });
    writeFileSync(chapter, '# 第1章\n\n雨。\n\n雨。\n');
    await runRuntime(runtime, work, {
      baseUrl: `${bench.service.url}/api/gateway/v1`,
      apiType: 'openai-chat-completions',
      apiKey,
      modelId: 'sample-writer',
      prompt: '读取 `正文/第001章.md`，改完**覆盖写回同一个文件**。',
    });
    expect(readFileSync(chapter, 'utf8')).toBe('# 第1章\n\n雨。（示例模型修订过这一段。）\n\n雨。\n');
  } finally {
    rmSync(work, { recursive: true, force: true });
  }
});
