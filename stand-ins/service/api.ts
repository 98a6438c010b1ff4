/*
 * Registers routes on Fastify and gives their results one JSON shape. A signed-in route identifies
 * the caller, gathers the request into a `Call`, runs the handler and passes the result to `send`;
 * a request with an idempotency key goes through `once` on the way. Handlers succeed by returning
 * and refuse by throwing, and `answerErrors` sets the error handler of the app that turns a throw
 * into a reply. Calls in progress are remembered in memory, finished ones in the `repeats` table.
 */
import type { FastifyInstance, FastifyReply, FastifyRequest } from 'fastify';
import { CodedError, messageOf } from '../../common/errors';
import type { Caller } from './accounts';
import type { Database, Row } from './database';
import { fail } from './refusals';

/** Where the model gateway answers. */
export const GATEWAY_PATH = '/api/gateway/v1';

export interface Call {
  readonly caller: Caller;
  readonly accountId: string;
  readonly params: Readonly<Record<string, string>>;
  readonly query: Readonly<Record<string, string | undefined>>;
  readonly body: Readonly<Record<string, unknown>>;
  readonly headers: FastifyRequest['headers'];
  readonly request: FastifyRequest;
  readonly reply: FastifyReply;
}

export type Method = 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE';
export type Handler = (call: Call) => unknown;

interface Repeat extends Row {
  readonly path: string;
  readonly data: unknown;
  readonly at: number;
}

const REPEAT_MS = 24 * 3600_000;

/** Registers operations whose results travel in the reply envelope. */
export class Api {
  /**
   * Calls still at work, by account and key. The map belongs to one `Api`, while the `repeats`
   * table is shared with the instances that `as` makes.
   */
  private readonly running = new Map<string, Promise<unknown>>();

  constructor(
    private readonly app: FastifyInstance,
    private readonly db: Database,
    private readonly identify: (request: FastifyRequest) => Caller,
  ) {}

  /** The same operations for callers that prove who they are in another way. */
  as(identify: (request: FastifyRequest) => Caller): Api {
    return new Api(this.app, this.db, identify);
  }

  get = (path: string, handler: Handler): void => this.signedIn('GET', path, handler);
  post = (path: string, handler: Handler): void => this.signedIn('POST', path, handler);
  put = (path: string, handler: Handler): void => this.signedIn('PUT', path, handler);
  patch = (path: string, handler: Handler): void => this.signedIn('PATCH', path, handler);
  delete = (path: string, handler: Handler): void => this.signedIn('DELETE', path, handler);

  /** An operation that needs no sign-in. */
  open(method: Method, path: string, handler: (call: Omit<Call, 'caller' | 'accountId'>) => unknown): void {
    this.app.route({
      method,
      url: path,
      handler: async (request, reply) => this.send(reply, await handler(parts(request, reply))),
    });
  }

  private signedIn(method: Method, path: string, handler: Handler): void {
    this.app.route({
      method,
      url: path,
      handler: async (request, reply) => {
        // If this throws, neither the handler nor the lookup of a stored answer is reached.
        const caller = this.identify(request);
        const call: Call = { ...parts(request, reply), caller, accountId: caller.accountId };
        const key = request.headers['idempotency-key'];
        // An empty key counts as none, and the handler then runs on every request.
        const result = typeof key === 'string' && key ? this.once(key, call, handler) : handler(call);
        return this.send(reply, await result);
      },
    });
  }

  /** The same key twice is one request: the second one gets the answer of the first. */
  private async once(key: string, call: Call, handler: Handler): Promise<unknown> {
    const table = this.db.table<Repeat>('repeats');
    const id = `${call.accountId}:${key}`;
    // The URL includes the query string, so a key stored for `?page=1` is refused with 409 when it
    // comes back with `?page=2`.
    const path = `${call.request.method} ${call.request.url}`;
    // No await stands between this lookup and `running.set`, so two requests with one key can't
    // both start the handler.
    const known = table.get(id);
    if (known && Date.now() - known.at < REPEAT_MS) {
      if (known.path !== path) fail(409, 'IDEMPOTENCY_KEY_REUSED', '同一幂等键不能用于另一个请求');
      return known.data;
    }
    const running = this.running.get(id);
    if (running) return running;
    const work = Promise.resolve(handler(call));
    this.running.set(id, work);
    try {
      // Only a result is stored: if the handler throws, no row is written and the same key runs it
      // again. The row is put before `finally` clears the map, so a repeat finds one or the other.
      const data = await work;
      for (const old of table.all()) if (Date.now() - old.at >= REPEAT_MS) table.delete(old.id);
      table.put({ id, path, data: data ?? null, at: Date.now() });
      return data;
    } finally {
      this.running.delete(id);
    }
  }

  private send(reply: FastifyReply, data: unknown): unknown {
    // A handler may have answered through `reply` itself; a second send would be an error.
    if (reply.sent || data === reply) return reply;
    if (data instanceof Buffer) return reply.type('application/octet-stream').send(data);
    return reply.send({ ok: true, data: data ?? null });
  }
}

/** Failures travel in the same envelope as results. */
export function answerErrors(app: FastifyInstance): void {
  app.setErrorHandler((error, request, reply) => {
    const coded = error instanceof CodedError;
    // A coded error without a status becomes 400. Other errors keep a numeric `statusCode`, such
    // as Fastify's 413 for an oversized body, and become 500 without one.
    const status = coded ? (error.status ?? 400) : statusOf(error);
    if (status >= 500 && !coded) console.error(`[service] ${request.method} ${request.url}`, error);
    const code = coded ? error.code : status >= 500 ? 'INTERNAL' : 'INVALID_ARGUMENT';
    const detail = coded ? error.detail : undefined;
    const refusal = { code, message: messageOf(error), detail };
    // Model endpoints have an envelope of their own
    if (request.url.startsWith(GATEWAY_PATH)) {
      return reply.code(status).send({ type: 'error', error: { type: code, ...refusal } });
    }
    return reply.code(status).send({ ok: false, error: refusal });
  });
  app.setNotFoundHandler((_request, reply) =>
    reply.code(404).send({ ok: false, error: { code: 'NOT_FOUND', message: '接口不存在' } }),
  );
}

function parts(request: FastifyRequest, reply: FastifyReply): Omit<Call, 'caller' | 'accountId'> {
  // A missing, null, array or plain text body becomes `{}`, so handlers can read a field without a
  // null check but must still test its type.
  const body = request.body;
  return {
    params: request.params as Record<string, string>,
    query: request.query as Record<string, string | undefined>,
    body:
      body !== null && typeof body === 'object' && !Array.isArray(body)
        ? (body as Record<string, unknown>)
        : {},
    headers: request.headers,
    request,
    reply,
  };
}

function statusOf(error: unknown): number {
  const status = (error as { statusCode?: unknown }).statusCode;
  return typeof status === 'number' ? status : 500;
}
