import { mkdtempSync, rmSync, truncateSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { recognizeLocal, runRecogniser, visionRecognize } from './text-recognition';

let dir: string;
let picture: string;
beforeAll(() => {
  dir = mkdtempSync(join(tmpdir(), 'pictures-'));
  picture = join(dir, '扫描.png');
  writeFileSync(picture, '');
  truncateSync(picture, 40 * 1024 * 1024);
});
afterAll(() => rmSync(dir, { recursive: true }));

test('a text goes into the archive without its picture; an empty one goes nowhere', async () => {
  const submitOcrClientResult = vi.fn(async () => ({ taskId: 't1' }));
  const api = { submitOcrClientResult };
  const found = await recognizeLocal(api, picture, async () => ({ text: ' 夜雨\n江湖 \n', ms: 12 }));
  expect(found).toEqual({
    text: '夜雨\n江湖',
    charCount: 5,
    engine: 'macos-vision',
    ms: 12,
    archived: true,
    taskId: 't1',
  });
  expect(submitOcrClientResult).toHaveBeenCalledExactlyOnceWith({
    sourceFileName: '扫描.png',
    textContent: '夜雨\n江湖',
    modelManifest: '{"engine":"macos-vision"}',
    durationMs: 12,
  });
  expect(await recognizeLocal(api, picture, async () => ({ text: ' \n', ms: 1 }))).toMatchObject({
    text: '',
    archived: false,
  });
  expect(submitOcrClientResult).toHaveBeenCalledOnce();

  truncateSync(picture, 40 * 1024 * 1024 + 1);
  const refusal = (path: string) =>
    recognizeLocal(api, path, visionRecognize).catch((error) => error.message);
  expect(await refusal(picture)).toBe('图片超过 40MB 上限');
  expect(await refusal(dir)).toBe('不是文件');
  expect(await refusal(join(dir, '没有.png'))).toBe('图片文件不存在');
  expect(await refusal('')).toBe('图片文件不存在');
});

test.each([
  [`console.log('雨\\n\\n')`, '雨\n\n'],
  [`console.log('ERROR: 识别失败')`, '识别失败'],
  [`console.error(' 没有权限 '); process.exit(2)`, '没有权限'],
  [`process.exit(3)`, 'osascript 退出码 3'],
  [`setInterval(() => {}, 1000)`, '识别超时（0.5 秒）'],
])('a recogniser that runs %s gives %j', async (script, expected) => {
  const answer = runRecogniser(process.execPath, ['-e', script], script.startsWith('set') ? 500 : 10_000);
  expect(await answer.catch((error) => error.message)).toBe(expected);
});
