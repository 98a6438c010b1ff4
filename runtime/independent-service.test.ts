import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { LLMock } from '@copilotkit/aimock';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type BuiltRuntime, buildForTest, runRuntime } from './testing/run-runtime';

// Others have read the documents of these request forms, too, and built their service without knowing ours.

const CHAPTER = '雨停了。\n\n林晚推开门。\n';

let runtime: BuiltRuntime;
let work: string;
const service = new LLMock({ port: 0 });
beforeAll(async () => {
  runtime = await buildForTest({ stallTimeoutMs: 60_000, nearbyStallTimeoutMs: 60_000 });
  work = mkdtempSync(join(tmpdir(), 'orvik-independent-'));
  const call = (name: string, input: object) => ({ toolCalls: [{ name, arguments: JSON.stringify(input) }] });
  service.on({ toolResultContains: '已创建' }, { content: '写好了' });
  service.on(
    { toolResultContains: '第一章的正文' },
    call('Write', { file_path: '第2章.md', content: CHAPTER }),
  );
  service.on({ hasToolResult: false }, call('Read', { file_path: '第1章.md' }));
  await service.start();
});
afterAll(async () => {
  await service.stop();
  runtime.remove();
  rmSync(work, { recursive: true, force: true });
});

test.each([
  ['openai-chat-completions', 'gpt-4o'],
  ['anthropic-messages', 'claude-sonnet-4-5'],
  ['openai-responses', 'gpt-5'],
] as const)('a chapter is written with an independent service over %s', async (apiType, modelId) => {
  const folder = join(work, apiType);
  mkdirSync(join(folder, 'book'), { recursive: true });
  writeFileSync(join(folder, 'book/第1章.md'), '第一章的正文。\n');
  const { records } = await runRuntime(runtime, folder, { apiType, modelId, baseUrl: `${service.url}/v1` });
  expect(records.at(-1)).toMatchObject({ type: 'result', response: '写好了' });
  expect(readFileSync(join(folder, 'book/第2章.md'), 'utf8')).toBe(CHAPTER);
});
