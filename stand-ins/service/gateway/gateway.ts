import { randomBytes, randomUUID } from 'node:crypto';
import type { FastifyInstance, FastifyReply, FastifyRequest } from 'fastify';
import type {
  GatewayCatalogue,
  GatewayKey,
  GatewayModel,
  GatewayUsage,
  IssuedGatewayKey,
  RevokedGatewayKey,
} from '../../../common/records/gateway';
import type { ModelPresetReply } from '../../../common/records/provider';
import type { UsageDay, UsageLifetime, UsageToday } from '../../../common/records/usage';
import { bearerOf, digest } from '../accounts';
import { type Api, GATEWAY_PATH } from '../api';
import type { Context } from '../context';
import type { Row, Table } from '../database';
import { fail, invalid, notFound } from '../refusals';
import { inRange, nextMidnight } from '../traffic';
import { count, fields, flag, text } from '../values';
import { chatForm, type Form, messagesForm, responsesForm, type Tokens } from './forms';
import { sampleCover } from './sample-cover';
import { answer } from './sample-model';

interface KeyRow extends Row {
  readonly accountId: string;
  readonly name: string;
  readonly hash: string;
  readonly keyPrefix: string;
  readonly deviceId: string | null;
  readonly active: boolean;
  readonly createdAt: string;
  readonly lastUsedAt: string | null;
}

interface Meter {
  readonly calls: number;
  readonly tokensIn: number;
  readonly tokensOut: number;
  readonly requestBytes: number;
  readonly responseBytes: number;
}

interface DayRow extends Row, Meter {
  readonly accountId: string;
  readonly periodDate: string;
}

interface SessionRow extends Row, Meter {
  readonly accountId: string;
  readonly taskId: string;
  readonly open: boolean;
}

const KEY_MARK = 'nbg_';
const MAX_SESSIONS = 5;
const NOTHING: Meter = { calls: 0, tokensIn: 0, tokensOut: 0, requestBytes: 0, responseBytes: 0 };
const FREE = { billedInPointsPerMTok: 0, billedOutPointsPerMTok: 0 };

const sampleModel = (id: string, apiFormat: GatewayModel['apiFormat'], capability: string): GatewayModel => ({
  id,
  displayName: capability === 'image_generation' ? '示例封面' : '示例写手',
  description: '不需要密钥，只生成示例内容，用来熟悉流程',
  pricing: FREE,
  imagePricing: capability === 'image_generation' ? FREE : null,
  apiFormat,
  capabilities: [capability],
  available: true,
  isDefault: id === 'sample-writer',
});

export const MODELS: readonly GatewayModel[] = [
  sampleModel('sample-writer', 'chat', 'tool_use'),
  sampleModel('sample-writer-messages', 'anthropic', 'tool_use'),
  sampleModel('sample-writer-responses', 'responses', 'tool_use'),
  sampleModel('sample-cover', 'chat', 'image_generation'),
];

/** The model gateway: one address for every model that the service offers, in the form that the caller speaks. */
export class Gateway {
  private readonly keys: Table<KeyRow>;
  private readonly days: Table<DayRow>;
  private readonly sessions: Table<SessionRow>;

  constructor(private readonly ctx: Context) {
    this.keys = ctx.db.table('gateway-keys');
    this.days = ctx.db.table('gateway-days');
    this.sessions = ctx.db.table('gateway-sessions');
  }

  /** All requests made for one task count against one session. */
  openSession(accountId: string, taskId: string): string {
    const running = this.sessions.filter((one) => one.accountId === accountId && one.open).length;
    if (running >= MAX_SESSIONS)
      fail(429, 'AGENT_SESSION_LIMIT', '正在进行的云端助手已达上限，结束一个后再开始');
    return this.sessions.put({ id: randomUUID(), accountId, taskId, open: true, ...NOTHING }).id;
  }

  closeSession(id: string): void {
    const session = this.sessions.get(id);
    if (session?.open) this.sessions.put({ ...session, open: false });
  }

  sessionUsage(id: string | null): { trafficBytes: number; costCny: number } {
    const { requestBytes, responseBytes } = this.sessions.get(id ?? '') ?? NOTHING;
    return { trafficBytes: requestBytes + responseBytes, costCny: 0 };
  }

  /** Counts a request; the sample models cost nothing. */
  count(accountId: string, sessionId: string | null, used: Meter): void {
    const periodDate = this.ctx.iso().slice(0, 10);
    const id = `${accountId}:${periodDate}`;
    const day = this.days.get(id) ?? { id, accountId, periodDate, ...NOTHING };
    this.days.put({ ...day, ...sum(day, used) });
    const session = sessionId ? this.sessions.get(sessionId) : undefined;
    if (session) this.sessions.put({ ...session, ...sum(session, used) });
    this.ctx.traffic.add(accountId, 0, used.requestBytes + used.responseBytes);
  }

  attach(app: FastifyInstance): void {
    const forms: readonly [string, Form][] = [
      ['/chat/completions', chatForm],
      ['/messages', messagesForm],
      ['/v1/messages', messagesForm],
      ['/responses', responsesForm],
    ];
    for (const base of [GATEWAY_PATH, `${GATEWAY_PATH}/s/:session`]) {
      for (const [path, form] of forms) {
        app.post(base + path, (request, reply) => this.generate(form, request, reply));
      }
      app.post(`${base}/images/generations`, (request) => this.draw(request));
      app.get(`${base}/models`, (request) => {
        this.caller(request);
        return {
          object: 'list',
          data: MODELS.map(({ id }) => ({ id, object: 'model', owned_by: 'service' })),
        };
      });
    }
  }

  routes(api: Api): void {
    api.get('/api/v1/agent-gateway/keys', ({ accountId }) =>
      this.keys.filter((one) => one.accountId === accountId).map(keyDto),
    );
    api.post('/api/v1/agent-gateway/keys', ({ accountId, caller, body }): IssuedGatewayKey => {
      const deviceId = flag(body.forThisDevice) ? caller.deviceId : null;
      for (const old of this.keys.filter(
        (one) => deviceId !== null && one.deviceId === deviceId && one.active,
      )) {
        this.keys.put({ ...old, active: false });
      }
      const key = KEY_MARK + randomBytes(24).toString('hex');
      const device = deviceId ? this.ctx.accounts.deviceOf(caller).name : '';
      const row = this.keys.put({
        id: randomUUID(),
        accountId,
        name: text(body.name) || device || '网关密钥',
        hash: digest(key),
        keyPrefix: key.slice(0, 12),
        deviceId,
        active: true,
        createdAt: this.ctx.iso(),
        lastUsedAt: null,
      });
      return { ...keyDto(row), key };
    });
    api.delete('/api/v1/agent-gateway/keys/:id', ({ accountId, params }): RevokedGatewayKey => {
      const row = this.keys.get(params.id!);
      if (row?.accountId !== accountId) return notFound('密钥');
      this.keys.put({ ...row, active: false });
      return { id: row.id, deviceId: row.deviceId };
    });
    api.get(
      '/api/v1/agent-gateway/models',
      ({ query }): GatewayCatalogue => ({
        gatewayPath: GATEWAY_PATH,
        models: MODELS.filter(
          (one) => flag(query.includeImageOnly) || !one.capabilities.includes('image_generation'),
        ),
      }),
    );
    api.get('/api/v1/agent-gateway/usage', ({ accountId, query }): GatewayUsage => {
      const days = Math.max(1, count(query.days, 7, 90));
      const first = this.ctx.now() - (days - 1) * 86_400_000;
      return {
        days: Array.from({ length: days }, (_, index) => {
          const date = this.ctx.iso(first + index * 86_400_000).slice(0, 10);
          const { calls, ...day } = this.days.get(`${accountId}:${date}`) ?? { ...NOTHING };
          const { tokensIn, tokensOut, requestBytes, responseBytes } = day;
          return { requests: calls, costCny: 0, tokensIn, tokensOut, requestBytes, responseBytes };
        }),
      };
    });
    api.get('/api/v1/model-presets', ({ query }): ModelPresetReply => {
      const known = MODELS.find((one) => one.id === query.model);
      return {
        matched: known ? { displayName: known.displayName, provider: 'service' } : null,
        stageRecommended: {},
      };
    });

    api.get('/api/v1/agent/usage/today', ({ accountId }): UsageToday => {
      const day = this.days.get(`${accountId}:${this.ctx.iso().slice(0, 10)}`) ?? NOTHING;
      return {
        costCny: 0,
        limitCny: 0,
        remainingCny: 0,
        unlimited: true,
        tokensIn: day.tokensIn,
        tokensOut: day.tokensOut,
        cacheRead: 0,
        resetAtUtc: nextMidnight(this.ctx.now()),
      };
    });
    api.get('/api/v1/agent/usage/daily', ({ accountId, query }): UsageDay[] =>
      this.of(accountId)
        .filter((day) => inRange(day.periodDate, query.from, query.to))
        .sort((one, other) => (one.periodDate < other.periodDate ? -1 : 1))
        .map(({ periodDate, calls, tokensIn, tokensOut }) => ({
          periodDate,
          costCny: 0,
          calls,
          tokensIn,
          tokensOut,
        })),
    );
    api.get(
      '/api/v1/agent/usage/lifetime',
      ({ accountId }): UsageLifetime => ({
        totalCalls: this.of(accountId).reduce((total, day) => total + day.calls, 0),
        totalCostCny: 0,
        ...this.ctx.traffic.lifetime(accountId),
      }),
    );
  }

  private of(accountId: string): DayRow[] {
    return this.days.filter((day) => day.accountId === accountId);
  }

  /** Whose key it is, and the session in the address, when there is one. */
  private caller(request: FastifyRequest): { accountId: string; sessionId: string | null } {
    const hash = digest(bearerOf(request.headers) || text(request.headers['x-api-key']));
    const key = this.keys.find((one) => one.hash === hash && one.active);
    if (!key) return fail(401, 'GATEWAY_KEY_INVALID', '网关密钥无效或已撤销（invalid api key）');
    this.keys.put({ ...key, lastUsedAt: this.ctx.iso() });
    const sessionId = text((request.params as Record<string, unknown>).session) || null;
    if (sessionId && this.sessions.get(sessionId)?.accountId !== key.accountId) {
      fail(404, 'AGENT_SESSION_NOT_FOUND', '云端助手的会话不存在');
    }
    return { accountId: key.accountId, sessionId };
  }

  private async generate(form: Form, request: FastifyRequest, reply: FastifyReply): Promise<unknown> {
    const { accountId, sessionId } = this.caller(request);
    const body = fields(request.body);
    const model = MODELS.find((one) => one.id === body.model && one.capabilities.includes('tool_use'));
    if (!model) return fail(404, 'MODEL_NOT_FOUND', `没有这个模型：${text(body.model)}`);
    const result = answer(form.read(body));
    const requested = JSON.stringify(body);
    const tokens: Tokens = { input: tokensOf(requested), output: tokensOf(JSON.stringify(result)) };
    const note = (responseBytes: number) =>
      this.count(accountId, sessionId, {
        calls: 1,
        tokensIn: tokens.input,
        tokensOut: tokens.output,
        requestBytes: Buffer.byteLength(requested),
        responseBytes,
      });
    if (body.stream !== true) {
      const whole = form.whole(result, model.id, tokens);
      note(Buffer.byteLength(JSON.stringify(whole)));
      return reply.send(whole);
    }

    reply.hijack();
    const { raw } = reply;
    raw.writeHead(200, { 'Content-Type': 'text/event-stream; charset=utf-8', 'Cache-Control': 'no-cache' });
    let sent = 0;
    for (const [name, data] of form.stream(result, model.id, tokens)) {
      if (raw.destroyed) break;
      const line = `${name ? `event: ${name}\n` : ''}data: ${typeof data === 'string' ? data : JSON.stringify(data)}\n\n`;
      sent += Buffer.byteLength(line);
      raw.write(line);
    }
    raw.end();
    note(sent);
    return reply;
  }

  private draw(request: FastifyRequest) {
    const { accountId, sessionId } = this.caller(request);
    const body = fields(request.body);
    if (body.model !== 'sample-cover')
      return fail(404, 'MODEL_NOT_FOUND', `没有这个模型：${text(body.model)}`);
    const [width, height] = (text(body.size) || '1024x1536').split('x').map(Number);
    if (!width || !height || width > 2048 || height > 2048) return invalid('图片尺寸不正确');
    const picture = sampleCover(width, height, text(body.prompt)).toString('base64');
    const requestBytes = JSON.stringify(body).length;
    this.count(accountId, sessionId, { ...NOTHING, calls: 1, requestBytes, responseBytes: picture.length });
    return { created: Math.floor(this.ctx.now() / 1000), data: [{ b64_json: picture }] };
  }
}

function sum(one: Meter, other: Meter): Meter {
  return {
    calls: one.calls + other.calls,
    tokensIn: one.tokensIn + other.tokensIn,
    tokensOut: one.tokensOut + other.tokensOut,
    requestBytes: one.requestBytes + other.requestBytes,
    responseBytes: one.responseBytes + other.responseBytes,
  };
}

function keyDto({ id, name, keyPrefix, deviceId, active, createdAt, lastUsedAt }: KeyRow): GatewayKey {
  return { id, name, keyPrefix, deviceId, active, createdAt, lastUsedAt };
}

/** Rough, as good as a sample needs it: a token is about a Chinese character. */
const tokensOf = (content: string): number => Math.ceil(content.length * 0.7);
