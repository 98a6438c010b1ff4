import { createHash } from 'node:crypto';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { SyncStatusSnapshot } from '../../common/records/sync';
import type { Bench, TestDevice } from '../../stand-ins/service/testing';
import { ApiClient } from '../net/api-client';
import { LocalStore } from '../store/local-store';
import { type EngineBinding, type EngineHooks, WorkspaceEngine } from './engine';

/** A computer that is signed in to a local service and hosts one folder, each of them real. */
export class Desk {
  readonly dir = mkdtempSync(join(tmpdir(), 'desk-'));
  readonly root = join(this.dir, 'book');
  readonly statuses: SyncStatusSnapshot[] = [];
  device!: TestDevice;
  api!: ApiClient;
  store!: LocalStore;
  binding!: EngineBinding;
  engine!: WorkspaceEngine;

  constructor(readonly bench: Bench) {
    mkdirSync(this.root);
  }

  static async open(bench: Bench, computer = 'desk', workspaceId?: string): Promise<Desk> {
    const desk = new Desk(bench);
    desk.device = await bench.signIn('writer@example.com', computer);
    desk.api = apiOf(desk);
    desk.store = await LocalStore.open(desk.dir);
    const id =
      workspaceId ?? (await desk.device.call('POST', '/api/v1/workspaces', { name: '长篇' })).data.id;
    const { bindingEpoch } = await desk.api.bindHost(id, workspaceId !== undefined);
    desk.binding = {
      workspaceId: id,
      name: '',
      localPath: desk.root,
      excludePatterns: [],
      bindingEpoch,
      epochChanged: false,
    };
    desk.renew();
    return desk;
  }

  /** A new engine over the same folder and store, as after a restart. */
  renew(hooks: Partial<EngineHooks> = {}): WorkspaceEngine {
    this.engine = new WorkspaceEngine(this.binding, this.api, this.store, {
      onStatus: (snapshot) => this.statuses.push(snapshot),
      ...hooks,
    });
    return this.engine;
  }

  get messages(): string[] {
    return this.statuses.map(({ phase, message }) => `${phase} ${message}`);
  }

  /** What the service's catalogue says: the digest of each file, "dir" for folders. */
  catalogue(): Record<string, string | null> {
    const nodes = this.bench.service.ctx.catalogue.list(this.binding.workspaceId);
    return Object.fromEntries(nodes.map((node) => [node.path, node.type === 'dir' ? 'dir' : node.sha256]));
  }

  /** The same, read from the folder. */
  disk(): Record<string, string> {
    return digestsOf(this.root);
  }

  async close(): Promise<void> {
    await this.engine.stop();
    this.store.close();
    rmSync(this.dir, { recursive: true, force: true });
  }
}

function apiOf(desk: Desk): ApiClient {
  const { token: accessToken, refreshToken } = desk.device;
  const api = new ApiClient({
    loadTokens: () => ({ accessToken, refreshToken, expiresAt: Date.now() + 3_600_000 }),
    saveTokens: () => {},
  });
  api.apiBase = desk.bench.service.url;
  return api;
}

export function digestsOf(root: string): Record<string, string> {
  const paths = (readdirSync(root, { recursive: true }) as string[]).sort();
  return Object.fromEntries(
    paths.map((path) => {
      const file = join(root, path);
      return [path, statSync(file).isDirectory() ? 'dir' : sha256(readFileSync(file))];
    }),
  );
}

export const sha256 = (bytes: string | Uint8Array): string =>
  createHash('sha256').update(bytes).digest('hex');
