import { mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import { CodedError } from '../../common/errors';
import { AgentBridge } from './bridge';

let dir: string;
let port: number;
let signedIn: boolean;
let calls: unknown[][];
let bridge: AgentBridge;

const makeBridge = () =>
  new AgentBridge({
    userDataDir: dir,
    version: '1.0',
    port,
    authenticated: () => signedIn,
    workspaces: () => [],
    tasksNext: async (...args) => {
      calls.push(['next', ...args]);
      return [{ taskId: 't' }];
    },
    completeTask: async (...args) => {
      calls.push(['complete', ...args]);
    },
    patchFile: async () => {
      throw new CodedError('VERSION_CONFLICT', '文件已变化', 409);
    },
  });

beforeEach(async () => {
  dir = mkdtempSync(join(tmpdir(), 'bridge-'));
  port = 0;
  signedIn = true;
  calls = [];
  bridge = makeBridge();
  await bridge.start();
  port = bridge.status().port;
});
afterEach(async () => {
  await bridge.stop();
  rmSync(dir, { recursive: true });
});

const ask = async (request: string, init: RequestInit = {}, token = `Bearer ${bridge.getToken()}`) => {
  const [method, path] = request.split(' ');
  const response = await fetch(`http://127.0.0.1:${port}${path}`, {
    method,
    headers: { authorization: token },
    ...init,
  });
  const body = (await response.json()) as { data?: unknown; error?: { code: string; message: string } };
  return { status: response.status, ...body };
};

describe('the door', () => {
  it.each([
    ['GET /', '', 404, '未知路径'],
    ['GET /bridge/v2/health', '', 404, '未知路径'],
    ['GET /bridge/v1/health', '', 401, 'bridge token 缺失或不匹配'],
    ['POST /bridge/v1/tasks/next', 'own', 404, '未知桥端点'],
    ['GET /bridge/v1/files/patch', 'own', 404, '未知桥端点'],
    ['POST /bridge/v1/tasks/a.b/complete', 'own', 404, '未知桥端点'],
    ['POST /bridge/v1/files/patch', 'own', 409, '文件已变化'],
  ])('%s with the token "%s" answers %i', async (request, token, status, message) => {
    const answer = await ask(request, {}, token === 'own' ? undefined : token);
    expect(answer).toMatchObject({ status, error: { message } });
  });

  it('takes the token letter by letter', async () => {
    for (const token of [`bearer ${bridge.getToken()}`, `Bearer  ${bridge.getToken()}`, bridge.getToken()]) {
      expect((await ask('GET /bridge/v1/health', {}, token)).status).toBe(401);
    }
  });

  it('forwards nothing while nobody is signed in', async () => {
    signedIn = false;
    expect((await ask('GET /bridge/v1/health')).data).toMatchObject({ authenticated: false });
    expect(await ask('GET /bridge/v1/tasks/next')).toMatchObject({
      status: 503,
      error: { code: 'NOT_AUTHENTICATED', message: '客户端未登录，无法拉取任务' },
    });
    expect(calls).toEqual([]);
  });
});

describe('forwarding', () => {
  it.each([
    ['', 1, 0],
    ['?max=0&wait=120', 1, 30],
    ['?max=50&wait=-1', 10, 0],
    ['?max=x&wait=7s', 1, 7],
  ])('asks for the next tasks with %s', async (query, max, wait) => {
    expect((await ask(`GET /bridge/v1/tasks/next${query}`)).data).toEqual([{ taskId: 't' }]);
    expect(calls).toEqual([['next', max, wait]]);
  });

  it('hands a body on as it came, an empty one as {}', async () => {
    await ask('POST /bridge/v1/tasks/T_1-a/complete', { body: '{"ok":"好"}' });
    await ask('POST /bridge/v1/tasks/T_1-a/complete');
    expect(calls).toEqual([
      ['complete', 'T_1-a', { ok: '好' }],
      ['complete', 'T_1-a', {}],
    ]);
  });

  it('refuses a body that is no JSON or too long', async () => {
    const path = 'POST /bridge/v1/tasks/t/complete';
    expect(await ask(path, { body: '{' })).toMatchObject({
      status: 400,
      error: { message: 'body 不是合法 JSON' },
    });
    expect(await ask(path, { body: ' '.repeat(8 * 1024 * 1024 + 1) })).toMatchObject({
      status: 413,
      error: { message: 'body 过大' },
    });
  });
});

it('streams task events', async () => {
  const response = await fetch(`http://127.0.0.1:${port}/bridge/v1/events`, {
    headers: { authorization: `Bearer ${bridge.getToken()}` },
  });
  const reader = response.body!.getReader();
  const next = async () => new TextDecoder().decode((await reader.read()).value);
  expect(await next()).toBe('retry: 3000\n\n');
  bridge.pushTaskEvent({ t: 'agent.task.updated', title: '续写\n第二章' });
  expect(await next()).toBe('event: task\ndata: {"t":"agent.task.updated","title":"续写\\n第二章"}\n\n');
  expect(bridge.status().sseClients).toBe(1);
  await reader.cancel();
});

describe('the token file', () => {
  it('is for its owner only, survives a restart, and is made anew when too short', async () => {
    const file = join(dir, 'nimbra-bridge-token');
    const token = bridge.getToken();
    expect(readFileSync(file, 'utf8')).toBe(token);
    if (process.platform !== 'win32') expect(statSync(file).mode & 0o777).toBe(0o600);
    await bridge.stop();
    bridge = makeBridge();
    await bridge.start();
    expect(bridge.getToken()).toBe(token);
    await bridge.stop();
    writeFileSync(file, 'short');
    bridge = makeBridge();
    await bridge.start();
    expect(bridge.getToken().length).toBeGreaterThanOrEqual(32);
  });
});

it('leaves the application running when its port is taken', async () => {
  const second = makeBridge();
  await second.start();
  expect(second.status()).toMatchObject({ running: false, lastError: expect.stringContaining('EADDRINUSE') });
  await second.stop();
});
