import { createServer, type IncomingMessage, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { renewConnections } from '../net/connections';
import { generateCoverArt } from './cover-art';

/** What the image service answers next, and the last request that it got. */
let reply: { status?: number; headers?: Record<string, string>; body: string; ready?: Promise<void> };
let asked: { url?: string; authorization?: string; body: unknown };
let server: Server;
let address: string;

const bodyOf = async (request: IncomingMessage) => {
  let text = '';
  for await (const part of request) text += part;
  return text === '' ? null : JSON.parse(text);
};

beforeAll(async () => {
  server = createServer(async (request, response) => {
    if (request.url === '/art.png') return response.end('picture');
    if (request.url === '/gone.png') return response.writeHead(410).end();
    const { url, headers } = request;
    asked = { url, authorization: headers.authorization, body: await bodyOf(request) };
    await reply.ready;
    response.writeHead(reply.status ?? 200, reply.headers).end(reply.body);
  });
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done));
  address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});
afterAll(() => server.close());

const toDataUrl = (bytes: Buffer) => (bytes.toString().startsWith('picture') ? `PNG ${bytes}` : null);
const draw = (size: '' | '1024x1536' = '') =>
  generateCoverArt(
    { baseUrl: `${address}/v1//`, apiKey: 'sk-painter', modelId: 'painter' },
    '夜雨',
    '雨夜来客。',
    size,
    toDataUrl,
  ).then(String, (error) => `refused: ${error.message}`);
const image = (fields: object) => JSON.stringify({ data: [fields] });
const base64 = (text: string) => Buffer.from(text).toString('base64');

test('asks for one picture, with a size only when there is one', async () => {
  reply = { body: image({ b64_json: base64('picture') }) };
  expect(await draw('1024x1536')).toBe('PNG picture');
  expect(asked).toMatchObject({ url: '/v1/images/generations', authorization: 'Bearer sk-painter' });
  expect(asked.body).toMatchObject({ model: 'painter', n: 1, size: '1024x1536' });
  expect((asked.body as { prompt: string }).prompt).toMatch(/\nBook title: 夜雨\nSynopsis: 雨夜来客。$/);
  await draw();
  expect(asked.body).not.toHaveProperty('size');
  reply = { body: image({ url: `${address}/art.png` }) };
  expect(await draw()).toBe('PNG picture');
});

test('a picture that is being painted outlives the connection to the hub', async () => {
  let finish = () => {};
  const ready = new Promise<void>((done) => {
    finish = done;
  });
  reply = { body: image({ b64_json: base64('picture') }), ready };
  asked = { body: null };
  const drawn = draw();
  await expect.poll(() => asked.url).toBeDefined();
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  renewConnections();
  vi.advanceTimersByTime(20_000);
  vi.useRealTimers();
  finish();
  expect(await drawn).toBe('PNG picture');
});

test.each([
  [{ status: 502, body: '<html>' }, '图片生成服务返回了无法读取的内容（502），请确认它支持图片生成接口'],
  [{ status: 400, body: '{"error":{"message":"内容不合规"}}' }, '内容不合规'],
  [{ status: 401, body: '{"error":{"message":"无效的密钥 sk-painter"}}' }, '无效的密钥 ［已隐去］'],
  [{ status: 429, body: '{}' }, '图片生成服务返回 429'],
  [{ body: 'null' }, '图片生成服务没有返回图片'],
  [{ body: image({ url: 'file:///etc/passwd' }) }, '图片生成服务返回了不支持的图片地址'],
  [{ body: image({ url: 'ADDRESS/gone.png' }) }, '下载生成图片失败（410）'],
  [{ body: image({ b64_json: base64('no image') }) }, '图片生成服务返回的图片无法读取'],
  [{ body: image({ b64_json: base64(`picture${'.'.repeat(20 * 1024 * 1024)}`) }) }, '生成的图片超过 20 MB'],
  [
    { status: 307, headers: { Location: '/elsewhere' }, body: '' },
    /^refused: 连接图片生成服务失败：.*redirect/,
  ],
])('%# a picture that does not come is refused with its reason', async (answer, reason) => {
  reply = { ...answer, body: answer.body.replace('ADDRESS', address) };
  expect(await draw()).toEqual(
    typeof reason === 'string' ? `refused: ${reason}` : expect.stringMatching(reason),
  );
});
