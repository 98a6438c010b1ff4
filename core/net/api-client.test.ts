import { createServer, type IncomingMessage, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { DeviceInfo } from '../../common/records/account';
import { sha256Of } from '../disk/digest';
import type { AuthTokens } from '../store/keychain';
import { ApiClient } from './api-client';

interface Asked {
  readonly method: string;
  /** Path and query as they came. */
  readonly url: string;
  readonly headers: IncomingMessage['headers'];
  readonly body: string;
}

interface Answer {
  readonly status?: number;
  readonly type?: string;
  readonly body?: string | Buffer;
}

const ok = (data: unknown, status = 200): Answer => ({ status, body: JSON.stringify({ ok: true, data }) });
const refused = (status: number, code: string, detail?: unknown): Answer => ({
  status,
  body: JSON.stringify({ ok: false, error: { code, message: `拒绝：${code}`, detail } }),
});
const LOGIN_PAGE: Answer = { body: '<html><form>房间号</form></html>' };
const NEVER = new Promise<Answer>(() => {});
const HOUR = 3_600_000;
const DEVICE: DeviceInfo = { fingerprint: 'f', deviceId: 'd', name: 'desk', platform: 'unknown' };

let server: Server;
let api: ApiClient;
let asked: Asked[];
let answer: (request: Asked) => Answer | Promise<Answer>;
let tokens: AuthTokens | null;
let expired: number;

const signedIn = (left = HOUR): AuthTokens => ({
  accessToken: 'a1',
  refreshToken: 'r1',
  expiresAt: Date.now() + left,
});
const paths = () => asked.map(({ method, url }) => `${method} ${url}`);

beforeEach(async () => {
  asked = [];
  expired = 0;
  tokens = signedIn();
  answer = () => ok(null);
  server = createServer(async (request, response) => {
    const chunks: Buffer[] = [];
    for await (const chunk of request) chunks.push(chunk as Buffer);
    const { method = '', url = '', headers } = request;
    const one = { method, url, headers, body: Buffer.concat(chunks).toString() };
    asked.push(one);
    const { status = 200, type, body = '' } = await answer(one);
    response.writeHead(status, type ? { 'Content-Type': type } : {}).end(body);
  });
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done));
  api = new ApiClient({
    loadTokens: () => tokens,
    saveTokens: (next) => {
      tokens = next;
    },
    onUnauthorized: () => {
      expired += 1;
    },
  });
  api.apiBase = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});

afterEach(async () => {
  vi.useRealTimers();
  server.closeAllConnections();
  await new Promise((done) => server.close(done));
});

describe('replies', () => {
  it.each<[string, Answer, object]>([
    [
      'the service’s refusal',
      refused(409, 'HOST_ALREADY_BOUND', { hostDeviceName: '书房' }),
      {
        code: 'HOST_ALREADY_BOUND',
        message: '拒绝：HOST_ALREADY_BOUND',
        status: 409,
        detail: { hostDeviceName: '书房' },
      },
    ],
    ['a refusal with status 200', refused(200, 'BUSY'), { code: 'BUSY', status: 200 }],
    [
      'a gateway’s HTML',
      { status: 502, body: '<h1>Bad Gateway</h1>' },
      {
        code: 'HTTP_502',
        message: '服务暂时不可用，请稍后重试',
        status: 502,
        detail: { method: 'GET', path: '/api/v1/knowledge/search' },
      },
    ],
    ['no text', { status: 404 }, { code: 'HTTP_404', message: '请求失败（HTTP 404）', status: 404 }],
    [
      'a login page answered with 200',
      LOGIN_PAGE,
      { code: 'NETWORK', message: '网络连接失败，请检查网络后重试', status: 0 },
    ],
    ['JSON that is not the envelope', { body: '{"login":"/portal"}' }, { code: 'NETWORK', status: 0 }],
  ])('fails on %s', async (_name, reply, failure) => {
    answer = () => reply;
    await expect(api.searchKnowledge('剑')).rejects.toMatchObject({ name: 'ApiError', ...failure });
  });

  it('takes an empty reply as nothing', async () => {
    answer = () => ({ status: 204 });
    await expect(api.unlock('n1')).resolves.toBeUndefined();
  });

  it('says so when nobody answers', async () => {
    api.apiBase = 'http://127.0.0.1:1';
    await expect(api.profile()).rejects.toMatchObject({
      code: 'NETWORK',
      status: 0,
      detail: {
        path: '/api/v1/me/profile',
        apiBase: 'http://127.0.0.1:1',
        cause: expect.stringMatching(/\S/),
      },
    });
  });

  it('tells the service’s time, whatever this computer’s clock says', async () => {
    const now = Date.now();
    vi.useFakeTimers({ toFake: ['Date'], now: now + HOUR });
    answer = () => LOGIN_PAGE;
    await expect(api.profile()).rejects.toThrow();
    expect(api.serviceTime()).toBe(now + HOUR);
    answer = () => ok(null);
    await api.profile();
    expect(Math.abs(api.serviceTime() - now)).toBeLessThan(60_000);
  });

  it('gives up after the time-out', async () => {
    answer = () => NEVER;
    await expect(api.get('/slow', {}, 20)).rejects.toMatchObject({
      code: 'TIMEOUT',
      message: '服务器响应超时，请稍后重试',
      status: 408,
    });
  });

  it.each([
    ['ends a request that nobody answers', '好', true],
    ['gives a long text the time that a slow line needs', '好'.repeat(400_000), false],
  ])('%s', async (_name, content, isOver) => {
    vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
    let reply = (_answer: Answer) => {};
    answer = () => {
      vi.advanceTimersByTime(60_000);
      setImmediate(() => reply(ok('导入')));
      return new Promise((done) => {
        reply = done;
      });
    };
    const item = { title: '渡口', category: 'scene', content };
    const imported = api.importKnowledgeEntries('b', [item]);
    if (isOver) await expect(imported).rejects.toMatchObject({ code: 'TIMEOUT' });
    else await expect(imported).resolves.toBe('导入');
  });

  it('never takes a partial or missing list for all workspaces', async () => {
    const one = { id: 'w1' };
    for (const whole of [[one], { items: [one], total: 1 }, { items: [one] }]) {
      answer = () => ok(whole);
      await expect(api.workspaces()).resolves.toEqual([one]);
    }
    for (const reply of [LOGIN_PAGE, { status: 200 }, ok(null), ok({})]) {
      answer = () => reply;
      await expect(api.workspaces()).rejects.toMatchObject({ code: 'NETWORK' });
    }
    for (const more of [{ total: 9 }, { hasMore: true }]) {
      answer = () => ok({ items: [one], ...more });
      await expect(api.workspaces()).rejects.toMatchObject({ code: 'LIST_INCOMPLETE', detail: [one] });
    }
  });
});

describe('tokens', () => {
  it('renews them once for all callers and repeats each call once', async () => {
    let release = () => {};
    const bothRefused = new Promise<void>((done) => {
      release = done;
    });
    answer = async ({ url, headers }) => {
      if (url.endsWith('/refresh')) return ok({ accessToken: 'a2', refreshToken: 'r2', expiresIn: 60 });
      if (headers.authorization === 'Bearer a2') return ok(url);
      if (asked.length === 2) release();
      await bothRefused;
      return refused(401, 'EXPIRED');
    };
    await expect(Promise.all([api.profile(), api.devices()])).resolves.toEqual([
      '/api/v1/me/profile',
      '/api/v1/devices',
    ]);
    expect(paths().filter((path) => path === 'POST /api/v1/auth/refresh')).toHaveLength(1);
    expect(asked).toHaveLength(5);
    expect(tokens).toMatchObject({ accessToken: 'a2', refreshToken: 'r2' });
    expect(tokens!.expiresAt - Date.now()).toBeLessThanOrEqual(60_000);
  });

  it('does not renew twice for one call', async () => {
    answer = ({ url }) =>
      url.endsWith('/refresh') ? ok({ accessToken: 'a2', refreshToken: 'r2' }) : refused(401, 'EXPIRED');
    await expect(api.profile()).rejects.toMatchObject({ code: 'EXPIRED', status: 401 });
    expect(asked).toHaveLength(3);
    expect(expired).toBe(0);
  });

  it.each<[string, Answer, boolean]>([
    ['a refusal', refused(400, 'REFRESH_INVALID'), true],
    ['a refusal without a reason', { status: 401 }, true],
    ['a lock on the account', refused(403, 'ACCOUNT_LOCKED'), true],
    ['a proxy that forbids', { status: 403, body: '<h1>Forbidden</h1>' }, false],
    ['a proxy that finds nothing', { status: 404 }, false],
    ['a service that wants fewer questions', refused(429, 'TOO_MANY_REQUESTS'), false],
    ['a server in trouble', { status: 502, body: '<html>' }, false],
    ['a login page', LOGIN_PAGE, false],
    ['a reply without tokens', ok(null), false],
  ])('after %s of the refresh', async (_name, reply, gone) => {
    answer = ({ url }) => (url.endsWith('/refresh') ? reply : refused(401, 'EXPIRED'));
    await expect(api.profile()).rejects.toMatchObject({ status: 401 });
    expect(tokens === null).toBe(gone);
    expect(expired).toBe(gone ? 1 : 0);
  });

  it('keeps them when the refresh times out', async () => {
    tokens = signedIn(30_000);
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    answer = () => {
      vi.advanceTimersByTime(20_000);
      return NEVER;
    };
    await expect(api.checkAuthState()).resolves.toBe(true);
    expect(tokens).toMatchObject({ refreshToken: 'r1' });
  });

  it.each<[string, AuthTokens | null, Answer]>([
    ['signed out', null, ok({ accessToken: 'a2', refreshToken: 'r2' })],
    [
      'signed in as somebody else',
      { accessToken: 'b1', refreshToken: 's1', expiresAt: 0 },
      refused(401, 'REVOKED'),
    ],
  ])('leaves alone whoever %s during the refresh', async (_name, meanwhile, reply) => {
    answer = () => {
      tokens = meanwhile;
      return reply;
    };
    await expect(api.refreshDetailed()).resolves.toBe('unreachable');
    expect(tokens).toBe(meanwhile);
  });

  it('asks nobody without a refresh token', async () => {
    tokens = null;
    answer = () => refused(401, 'NO_TOKEN');
    await expect(api.profile()).rejects.toMatchObject({ code: 'NO_TOKEN' });
    expect(asked).toHaveLength(1);
    expect(asked[0]!.headers.authorization).toBeUndefined();
    await expect(api.checkAuthState()).resolves.toBe(false);
  });

  it('is refreshed for the hub only when it is about to end', async () => {
    answer = () => ok({ accessToken: 'a2', refreshToken: 'r2' });
    await api.ensureFreshToken();
    expect(asked).toHaveLength(0);
    tokens = signedIn(59_000);
    await api.ensureFreshToken();
    expect(tokens).toMatchObject({ accessToken: 'a2' });
  });

  it('come with a sign-in and go with a sign-out, also offline', async () => {
    tokens = null;
    answer = () =>
      ok({ userId: 'u', nickname: '执笔人', accessToken: 'a', refreshToken: 'r', expiresIn: 10 });
    await expect(api.login('me', 'pw', DEVICE)).resolves.toEqual({
      userId: 'u',
      nickname: '执笔人',
      expiresIn: 10,
    });
    expect(JSON.parse(asked[0]!.body)).toEqual({ account: 'me', password: 'pw', device: DEVICE });
    expect(tokens).toMatchObject({ accessToken: 'a', refreshToken: 'r' });
    api.apiBase = 'http://127.0.0.1:1';
    await expect(api.logout()).rejects.toMatchObject({ code: 'NETWORK' });
    expect(tokens).toBeNull();
  });

  it('are gone before the service hears of the sign-out, which goes out with a copy of them', async () => {
    answer = ({ url, headers }) => {
      expect(tokens).toBeNull();
      if (url.endsWith('/refresh')) return ok({ accessToken: 'a2', refreshToken: 'r2' });
      return headers.authorization === 'Bearer a2' ? ok(null) : refused(401, 'EXPIRED');
    };
    await api.leave();
    await api.failDesktopTask('t', { errorCode: 'CANCELLED', errorMessage: '', retryable: false });
    await api.logout();
    expect(asked.at(-1)).toMatchObject({ url: '/api/v1/auth/logout' });
    expect(asked.at(-1)!.headers.authorization).toBe('Bearer a2');
    expect(await api.checkAuthState()).toBe(false);
    expect([tokens, expired]).toEqual([null, 0]);
  });

  it('are not missed by an answer that comes after the sign-out', async () => {
    answer = async ({ url }) => {
      if (url.endsWith('/profile')) await api.logout();
      return url.endsWith('/logout') ? ok(null) : refused(401, 'REVOKED');
    };
    await expect(api.profile()).rejects.toMatchObject({ code: 'REVOKED' });
    expect(expired).toBe(0);
  });
});

describe('operations', () => {
  it.each<[string, () => Promise<unknown>, string, unknown?]>([
    ['root of a workspace', () => api.children('w', ''), 'GET /api/v1/sync/nodes?workspaceId=w'],
    ['0 and false', () => api.text('n'), 'GET /api/v1/sync/nodes/n/text?fromLine=1&toLine=0'],
    [
      'false in a query',
      () => api.gatewayModels(),
      'GET /api/v1/agent-gateway/models?includeImageOnly=false',
    ],
    ['a flag only when asked', () => api.knowledgeEntries('b'), 'GET /api/v1/knowledge/bases/b/entries'],
    [
      'a model without an address',
      () => api.modelPreset('qwen max'),
      'GET /api/v1/model-presets?model=qwen%20max',
    ],
    ['texts of all categories', () => api.ocrTexts(2), 'GET /api/v1/ocr/texts?page=2&pageSize=20'],
    [
      'texts without a category',
      () => api.ocrTexts(1, 20, '', '雪'),
      'GET /api/v1/ocr/texts?category=&page=1&pageSize=20&q=%E9%9B%AA',
    ],
    [
      'an id that is a path',
      () => api.deletePrompt('../workspaces/w1'),
      'DELETE /api/v1/agent-prompts/..%2Fworkspaces%2Fw1',
      '',
    ],
    [
      'a call without a body of its own',
      () => api.renewLock('n'),
      'POST /api/v1/sync/nodes/n/lock/renew',
      {},
    ],
    ['a self-test', () => api.selfTest('shell'), 'POST /api/v1/agent-setup/selftest?runner=shell', {}],
    [
      'a plain reply',
      () => api.replyAnnotation('a', '好', undefined, 'r1', '2026-01-01', false, 'p/m', []),
      'POST /api/v1/annotations/a/replies',
      { body: '好', replyTo: 'r1', continueWithAgent: false },
    ],
    [
      'a reply that goes on',
      () => api.replyAnnotation('a', '改', 'pending', undefined, '2026-01-01', undefined, 'p/m', ['s']),
      'POST /api/v1/annotations/a/replies',
      { body: '改', newStatus: 'pending', model: 'p/m', skillIds: ['s'], ifUnmodifiedSince: '2026-01-01' },
    ],
  ])('sends %s', async (_name, call, line, body) => {
    answer = () => ok([]);
    await call();
    expect(paths()).toEqual([line]);
    if (body !== undefined) expect(asked[0]!.body).toBe(body === '' ? '' : JSON.stringify(body));
  });

  it('makes a thing once, though it has to ask twice', async () => {
    const replies = [{ status: 502 }, ok('h1'), ok('h2'), { status: 502 }, ok(null), ok('h3')];
    answer = () => replies[asked.length - 1]!;
    const create = () => api.createHook({ workspaceId: 'w', title: '残卷' });
    await expect(create()).rejects.toMatchObject({ status: 502 });
    expect([await create(), await create()]).toEqual(['h1', 'h2']);
    await expect(create()).rejects.toMatchObject({ status: 502 });
    await api.deleteHook('h3');
    await create();
    const [lost, again, another, lostToo, , anew] = asked.map(({ headers }) => headers['idempotency-key']);
    expect(lost).toBe(again);
    expect(new Set([lost, another, lostToo, anew]).size).toBe(4);
  });

  it('names the runner when a task is completed, and nowhere else', async () => {
    await api.completeDesktopTask('t', {
      resultKind: 'suggestion',
      summary: '',
      replyBody: '',
      annotationStatus: 'resolved',
    });
    await api.failDesktopTask('t', { errorCode: 'X', errorMessage: '', retryable: true });
    await api.desktopTaskProgress('t', '写到第三段');
    expect(asked.map(({ headers }) => headers['x-runner-name'])).toEqual([
      'Vellicor Desktop Assistant (Orvik)',
      undefined,
      undefined,
    ]);
  });

  it('moves bytes unchanged, in both directions', async () => {
    const picture = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0xff, 0x00]);
    answer = ({ method }) => (method === 'GET' ? { body: picture } : ok({ sha256: 'abc' }));
    await expect(api.rawBytes('n')).resolves.toEqual(picture);
    await expect(api.saveCloudBookCover('w', Buffer.from('png'), '')).resolves.toEqual({ sha256: 'abc' });
    expect(asked[1]).toMatchObject({
      body: 'png',
      headers: { 'content-type': 'image/png', 'x-nimbra-base-version': '' },
    });
  });

  it('tells a failed download, and a login page in place of a file or a backup', async () => {
    answer = () => ({ status: 404 });
    await expect(api.rawBytes('n')).rejects.toMatchObject({
      code: 'HTTP_ERROR',
      message: '请求失败（HTTP 404）',
      detail: undefined,
    });
    answer = () => refused(410, 'GONE');
    await expect(api.rawBytes('n')).rejects.toMatchObject({ code: 'GONE', status: 410 });
    answer = () => LOGIN_PAGE;
    await expect(api.cloudExport('w')).rejects.toMatchObject({ code: 'NETWORK' });
    answer = () => ({ ...LOGIN_PAGE, type: 'text/html; charset=utf-8' });
    await expect(api.rawBytes('n', '封面.png')).rejects.toMatchObject({ code: 'NETWORK' });
    expect((await api.rawBytes('n', '设定.HTML')).toString()).toBe(LOGIN_PAGE.body);
    answer = () => ({ ...LOGIN_PAGE, type: 'application/octet-stream' });
    expect((await api.rawBytes('n')).toString()).toBe(LOGIN_PAGE.body);
  });

  const PAGE = '<html>渡口</html>';
  const LOGIN = String(LOGIN_PAGE.body);
  it.each([
    ['a page', [PAGE], PAGE],
    ['a login page, then the page', [LOGIN, PAGE], PAGE],
    ['nothing but login pages', [LOGIN, LOGIN], 'NETWORK'],
  ])('keeps a web page only when it is the file: %s', async (_name, raw, kept) => {
    const left = [...raw];
    answer = ({ url }) => (url.endsWith('/raw') ? { body: left.shift() } : ok({ sha256: sha256Of(PAGE) }));
    const outcome = await api.download('n', '设定.HTM').then(String, ({ code }) => code);
    expect(outcome).toBe(kept);
    expect(left).toEqual([]);
  });

  it('joins the pages of one revision', async () => {
    const book = ['第一章', '雪落下来。', '', '他没有回头。', '完'];
    answer = ({ url }) => {
      const from = Number(new URL(url, 'http://x').searchParams.get('fromLine'));
      const lines = book.slice(from - 1, from + 1).map((text, index) => ({ n: from + index, text }));
      const toLine = from + lines.length - 1;
      const page = {
        revisionId: 'v7',
        revNo: 7,
        lineCount: 5,
        sha256: 's',
        lineEnding: 'mixed',
        fromLine: from,
      };
      return ok({ ...page, lines, toLine, truncated: toLine < book.length });
    };
    await expect(api.fullText('n')).resolves.toEqual({
      text: book.join(process.platform === 'win32' ? '\r\n' : '\n'),
      revisionId: 'v7',
      revNo: 7,
      lineCount: 5,
      sha256: 's',
    });
    expect(asked.map(({ url }) => new URL(url, 'http://x').searchParams.get('revisionId'))).toEqual([
      null,
      'v7',
      'v7',
    ]);
  });

  it('keeps the blank lines at the end of a text', async () => {
    const lines = ['完', '', ''].map((text, index) => ({ n: index + 1, text }));
    answer = () => ok({ revisionId: 'v1', lines, toLine: 3, truncated: false });
    const { text } = await api.fullText('n');
    expect(text.replaceAll('\r', '')).toBe('完\n\n\n');
  });

  it('never gives half a text as the whole', async () => {
    const page = { revisionId: 'v1', lines: [{ n: 1, text: '第一章' }], toLine: 1, truncated: true };
    answer = () => ok(page);
    await expect(api.fullText('n')).rejects.toMatchObject({ code: 'NETWORK' });
  });

  it('fills what the service leaves out of a node or a token', async () => {
    answer = () =>
      ok({ id: 'n', workspaceId: 'w', type: 'file', path: '/正文//第1章.md', name: '第1章.md', ext: 'md' });
    await expect(api.nodeEntry('n')).resolves.toMatchObject({
      path: '正文/第1章.md',
      parentId: null,
      size: null,
      reviewStatus: 'draft',
      reviewable: true,
      openAnnotationCount: 0,
      syncState: 'synced',
    });
    answer = () =>
      ok([{ id: '1', prefix: 'nk_1' }, { id: '2', tokenPrefix: 'nk_2', prefix: 'x' }, { id: '3' }]);
    const found = await api.agentTokens();
    expect(found.map((token) => token.tokenPrefix)).toEqual(['nk_1', 'nk_2', '']);
  });
});
