import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { HttpTransportType, type HubConnection, HubConnectionBuilder, LogLevel } from '@microsoft/signalr';
import { sha256Of } from './relay';
import { type Service, type ServiceOptions, startService } from './service';

/** A reply as it came over the network. */
export interface Reply {
  readonly status: number;
  // biome-ignore lint/suspicious/noExplicitAny: tests look into replies of every shape
  readonly data: any;
  readonly error: { readonly code: string; readonly message: string; readonly detail?: unknown } | undefined;
}

/** A signed-in device, as the service sees one: plain HTTP and a hub connection. */
export interface TestDevice {
  readonly accountId: string;
  readonly deviceId: string;
  readonly token: string;
  readonly refreshToken: string;
  call(method: string, path: string, body?: unknown, headers?: Record<string, string>): Promise<Reply>;
  bytes(method: string, path: string): Promise<Buffer>;
  /** An online connection that notes every event it receives. */
  hub(): Promise<TestHub>;
}

interface TestHub {
  readonly connection: HubConnection;
  readonly events: { readonly name: string; readonly payload: Record<string, unknown> }[];
  /** The first event of that name, also one that has not come yet. */
  next(name: string): Promise<Record<string, unknown>>;
}

const EVENTS = [
  'sync.changed',
  'annotation.updated',
  'annotation.relocated',
  'annotation.editing',
  'agent.task.updated',
  'agent.runner',
  'private.proposal.updated',
  'private.host.changed',
  'private.device.trusted',
  'private.request.assigned',
  'private.request.cancelled',
  'private.host.replaced',
  'agent.desktop.task',
];

export async function call(
  url: string,
  method: string,
  path: string,
  body?: unknown,
  headers: Record<string, string> = {},
): Promise<Reply> {
  const response = await fetch(url + path, {
    method,
    headers: { 'Content-Type': 'application/json', ...headers },
    body:
      body === undefined ? undefined : body instanceof Buffer ? new Uint8Array(body) : JSON.stringify(body),
  });
  const envelope = await response.json().catch(() => null);
  return { status: response.status, data: envelope?.data, error: envelope?.error };
}

/** A service on a temporary folder, with the connections that its tests open. */
export class Bench {
  readonly dataDir = mkdtempSync(join(tmpdir(), 'service-'));
  private hubs: HubConnection[] = [];
  private current: Service | undefined;

  async start(options: Partial<ServiceOptions> = {}): Promise<Service> {
    this.current = await startService({ dataDir: this.dataDir, ...options });
    return this.current;
  }

  get service(): Service {
    return this.current!;
  }

  async signIn(email: string, computer = 'desk'): Promise<TestDevice> {
    const { service } = this;
    if (!service.ctx.accounts.byEmail(email)) service.createAccount(email, 'secret-1');
    const device = { fingerprint: computer, deviceId: computer, name: computer, platform: 'win_x64' };
    const reply = await call(service.url, 'POST', '/api/v1/auth/login', {
      account: email,
      password: 'secret-1',
      device,
    });
    const { accessToken: token, refreshToken, userId: accountId } = reply.data;
    const claims = JSON.parse(Buffer.from(token.split('.')[1], 'base64url').toString());
    const authorization = { Authorization: `Bearer ${token}` };
    return {
      accountId,
      deviceId: claims.device_id,
      token,
      refreshToken,
      call: (method, path, body, headers) =>
        call(this.service.url, method, path, body, { ...authorization, ...headers }),
      bytes: async (method, path) => {
        const response = await fetch(this.service.url + path, { method, headers: authorization });
        return Buffer.from(await response.arrayBuffer());
      },
      hub: () => this.connect(token),
    };
  }

  async stop(): Promise<void> {
    await Promise.all(this.hubs.map((one) => one.stop()));
    this.hubs = [];
    await this.current?.close();
    this.current = undefined;
  }

  async remove(): Promise<void> {
    await this.stop();
    rmSync(this.dataDir, { recursive: true, force: true });
  }

  private async connect(token: string): Promise<TestHub> {
    const connection = new HubConnectionBuilder()
      .withUrl(`${this.service.url}/hub/sync`, {
        transport: HttpTransportType.WebSockets,
        accessTokenFactory: () => token,
      })
      .configureLogging(LogLevel.None)
      .build();
    const events: { name: string; payload: Record<string, unknown> }[] = [];
    const waiting: { name: string; take: (payload: Record<string, unknown>) => void }[] = [];
    for (const name of EVENTS) {
      connection.on(name, (payload: Record<string, unknown>) => {
        events.push({ name, payload });
        const at = waiting.findIndex((one) => one.name === name);
        if (at >= 0) waiting.splice(at, 1)[0]!.take(payload);
      });
    }
    await connection.start();
    this.hubs.push(connection);
    return {
      connection,
      events,
      next: (name) => {
        const known = events.find((one) => one.name === name);
        if (known) return Promise.resolve(known.payload);
        return new Promise((take) => waiting.push({ name, take }));
      },
    };
  }
}

export interface Claim {
  readonly verb: string;
  readonly path: string;
  readonly argsJson: string | null;
  readonly lease: string;
  readonly bindingEpoch: number;
  readonly payloadChunks: number;
  readonly payloadBytes: number;
}

export type HostAnswer = { readonly result?: object; readonly content?: Buffer };

const CHUNK = 65_536;

/** The hosting computer's side of the relay, with answers that the test gives. */
export async function serveAsHost(
  device: TestDevice,
  workspaceId: string,
  // biome-ignore lint/suspicious/noExplicitAny: each test knows the arguments that it sent
  run: (claim: Claim, args: any, payload: Buffer) => HostAnswer | Promise<HostAnswer>,
): Promise<TestHub> {
  const { data } = await device.call('POST', `/api/v1/private/workspaces/${workspaceId}/host/bind`, {});
  const hub = await device.hub();
  const { connection } = hub;
  const handle = async (requestId: string) => {
    const claim = await connection.invoke<Claim>('ClaimRequest', requestId);
    const parts: Buffer[] = [];
    for (let index = 0; index < claim.payloadChunks; index += 1) {
      const part = await connection.invoke<string>('FetchChunk', requestId, claim.lease, index);
      parts.push(Buffer.from(part, 'base64'));
    }
    try {
      const { result, content } = await run(claim, JSON.parse(claim.argsJson || '{}'), Buffer.concat(parts));
      if (content) {
        const chunks = Math.ceil(content.length / CHUNK);
        const hash = sha256Of(content);
        await connection.invoke('BeginResponse', requestId, claim.lease, content.length, hash, chunks);
        for (let index = 0; index < chunks; index += 1) {
          const part = content.subarray(index * CHUNK, (index + 1) * CHUNK).toString('base64');
          await connection.invoke('SendChunk', requestId, claim.lease, index, part);
        }
      }
      await connection.invoke(
        'FinishResponse',
        requestId,
        claim.lease,
        result ? JSON.stringify(result) : null,
      );
    } catch (error) {
      const { code, message } = error as { code?: string; message: string };
      await connection.invoke('AbortRequest', requestId, claim.lease, code ?? 'IO_ERROR', message);
    }
  };
  connection.on('private.request.assigned', ({ requestId }: { requestId: string }) => {
    handle(requestId).catch(() => {});
  });
  await connection.invoke('RegisterHost', workspaceId, data.bindingEpoch, 1);
  for (const { requestId } of await connection.invoke('GetPendingRequests', 50)) await handle(requestId);
  return hub;
}
