import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import Fastify, { type FastifyInstance } from 'fastify';
import { type Account, Accounts } from './accounts';
import { Agents } from './agents';
import { Annotations } from './annotations';
import { Api, answerErrors } from './api';
import { Application } from './application';
import { Blobs } from './blobs';
import { Books } from './books';
import { Catalogue } from './catalogue';
import { CloudWriter } from './cloud-writer';
import type { Context } from './context';
import { Database } from './database';
import { type FaultRule, Faults } from './faults';
import { Files } from './files';
import { Gateway } from './gateway/gateway';
import { Hub } from './hub';
import { Knowledge } from './knowledge';
import { Library } from './library';
import { Nodes } from './nodes';
import { Ocr } from './ocr';
import { Plans } from './plans';
import { Proposals } from './proposals';
import { Relay } from './relay';
import { Skills } from './skills';
import { Tasks } from './tasks';
import { Traffic } from './traffic';
import { Workspaces } from './workspaces';

export interface ServiceOptions {
  /** where the service keeps everything; a second start on the same folder goes on where the first one ended */
  readonly dataDir: string;
  /** a free one when missing or 0 */
  readonly port?: number;
  /** how long an access token lasts */
  readonly accessSeconds?: number;
  /** the service's clock */
  readonly now?: () => number;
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

const SCAN_CHECK_MS = 60_000;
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
  ctx.gateway.attach(app);
  answerErrors(app);
  const api = new Api(app, ctx.db, (request) => ctx.accounts.identify(request.headers));
  for (const family of Object.values(ctx)) {
    if (family && typeof family === 'object' && 'routes' in family) family.routes(api);
  }

  try {
    await app.listen({ host: '127.0.0.1', port: options.port ?? 0 });
  } catch (error) {
    ctx.db.close();
    throw error;
  }
  const { port } = app.server.address() as AddressInfo;
  const scans = setInterval(() => ctx.books.runDueScans(), SCAN_CHECK_MS);
  scans.unref();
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
      clearInterval(scans);
      ctx.relay.close();
      ctx.hub.close();
      await app.close();
      ctx.db.close();
    },
  };
}

/** The families know each other through one object, filled here in the order in which they need it. */
function createContext(options: ServiceOptions): Context {
  const db = new Database(options.dataDir);
  const now = options.now ?? Date.now;
  const ctx = {
    db,
    blobs: new Blobs(join(options.dataDir, 'blobs')),
    faults: new Faults(),
    accessSeconds: options.accessSeconds,
    now,
    iso: (at = now()) => new Date(at).toISOString(),
    isClosed: () => db.isClosed,
  } as { -readonly [K in keyof Context]: Context[K] };
  ctx.accounts = new Accounts(ctx);
  ctx.workspaces = new Workspaces(ctx);
  ctx.catalogue = new Catalogue(ctx);
  ctx.nodes = new Nodes(ctx);
  ctx.files = new Files(ctx);
  ctx.traffic = new Traffic(ctx);
  ctx.hub = new Hub(ctx);
  ctx.relay = new Relay(ctx);
  ctx.annotations = new Annotations(ctx);
  ctx.tasks = new Tasks(ctx);
  ctx.proposals = new Proposals(ctx);
  ctx.agents = new Agents(ctx);
  ctx.gateway = new Gateway(ctx);
  ctx.skills = new Skills(ctx);
  ctx.knowledge = new Knowledge(ctx);
  ctx.plans = new Plans(ctx);
  ctx.library = new Library(ctx);
  ctx.books = new Books(ctx);
  ctx.ocr = new Ocr(ctx);
  ctx.application = new Application(ctx);
  ctx.cloudWriter = new CloudWriter(ctx);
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
