import type { AddressInfo } from 'node:net';
import Fastify, { type FastifyInstance } from 'fastify';
import { type Account, Accounts } from './accounts';
import { Api } from './api';
import { Catalogue } from './catalogue';
import type { Context } from './context';
import { Database } from './database';
import { type FaultRule, Faults } from './faults';
import { Hub } from './hub';
import { Relay } from './relay';
import { Traffic } from './traffic';
import { Workspaces } from './workspaces';

export type { Account } from './accounts';
export type { FaultRule } from './faults';

export interface ServiceOptions {
  /** where the service keeps everything; a second start on the same folder goes on where the first one ended */
  readonly dataDir: string;
  /** a free one when missing or 0 */
  readonly port?: number;
  /** how long an access token lasts */
  readonly accessSeconds?: number;
}

export interface Service {
  readonly url: string;
  /** the shared state, for tests that look into it or fill it */
  readonly ctx: Context;
  createAccount(email: string, password: string, nickname?: string): Account;
  /** Makes requests fail on purpose; the function returned ends that. */
  fail(rule: FaultRule): () => void;
  /** Ends every fault and keeps the service as it is. */
  heal(): void;
  close(): Promise<void>;
}

const BODY_LIMIT = 80 * 1024 * 1024;

export async function startService(options: ServiceOptions): Promise<Service> {
  const app = Fastify({
    bodyLimit: BODY_LIMIT,
    forceCloseConnections: true,
    routerOptions: { maxParamLength: 400 },
  });
  readBodies(app);
  const ctx = createContext(options);
  app.addHook('onRequest', (request, reply) => ctx.faults.apply(request, reply));
  ctx.hub.attach(app);
  const api = new Api(app, ctx.db, (request) => ctx.accounts.identify(request.headers));
  for (const family of [ctx.accounts, ctx.workspaces, ctx.traffic]) family.routes(api);

  await app.listen({ host: '127.0.0.1', port: options.port ?? 0 });
  const { port } = app.server.address() as AddressInfo;
  return {
    url: `http://127.0.0.1:${port}`,
    ctx,
    createAccount: (email, password, nickname = '') => ctx.accounts.create(email, password, nickname),
    fail: (rule) => {
      const end = ctx.faults.add(rule);
      if (rule.kind === 'offline' && rule.path === undefined) ctx.hub.dropAll();
      return end;
    },
    heal: () => ctx.faults.clear(),
    close: async () => {
      ctx.relay.close();
      ctx.hub.close();
      await app.close();
      ctx.db.close();
    },
  };
}

/** The families know each other through one object that is filled here, in the order in which they need it. */
function createContext(options: ServiceOptions): Context {
  const ctx = {
    db: new Database(options.dataDir),
    faults: new Faults(),
    accessSeconds: options.accessSeconds,
    now: () => Date.now(),
    iso: (at?: number) => new Date(at ?? Date.now()).toISOString(),
  } as { -readonly [K in keyof Context]: Context[K] };
  ctx.accounts = new Accounts(ctx);
  ctx.workspaces = new Workspaces(ctx);
  ctx.catalogue = new Catalogue(ctx);
  ctx.traffic = new Traffic(ctx);
  ctx.hub = new Hub(ctx);
  ctx.relay = new Relay(ctx);
  return ctx;
}

/** The client sends its JSON header with every request, also with those that have no body. */
function readBodies(app: FastifyInstance): void {
  app.removeAllContentTypeParsers();
  app.addContentTypeParser('application/json', { parseAs: 'string' }, (_request, body, done) => {
    try {
      done(null, body === '' ? undefined : JSON.parse(String(body)));
    } catch (error) {
      done(Object.assign(error as Error, { statusCode: 400 }), undefined);
    }
  });
  app.addContentTypeParser('*', { parseAs: 'buffer' }, (_request, body, done) => done(null, body));
}
