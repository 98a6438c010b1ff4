import { randomUUID } from 'node:crypto';
import type { AgentCapability, CapableModel, DesktopAgentInfo } from '../../common/records/provider';
import type { Api } from './api';
import type { Context } from './context';
import type { Row, Table } from './database';
import { MODELS } from './gateway/gateway';
import { fail, invalid, notFound } from './refusals';
import { text, texts } from './values';

interface Host {
  readonly deviceId: string;
  readonly epoch: number;
  readonly boundAt: string;
}

export interface Workspace extends Row {
  readonly accountId: string;
  readonly name: string;
  readonly description: string;
  readonly storageMode: 'local' | 'cloud';
  readonly cloudConsentVersion: string | null;
  readonly excludePatterns: readonly string[];
  readonly agentEnabled: boolean;
  readonly agentDefaultPromptId: string | null;
  readonly host: Host | null;
  /** the last epoch granted: a new grant is always above it */
  readonly lastEpoch: number;
  readonly createdAt: string;
  readonly updatedAt: string;
}

export const CLOUD_POLICY = {
  createEnabled: true,
  capacityBytes: 1024 ** 3,
  fileTypes: ['txt', 'md', 'markdown', 'log', 'json', 'xml', 'yaml', 'yml', 'csv', 'ini', 'conf'],
  fileMaxBytes: 8 * 1024 * 1024,
  bookCoverMaxBytes: 8 * 1024 * 1024,
  consentVersion: '2026-01',
} as const;

export class Workspaces {
  readonly table: Table<Workspace>;

  constructor(private readonly ctx: Context) {
    this.table = ctx.db.table('workspaces');
  }

  /** The workspace, when it belongs to the account: another account's does not exist for it. */
  own(accountId: string, id: string): Workspace {
    const workspace = this.table.get(id);
    return workspace?.accountId === accountId ? workspace : notFound('空间');
  }

  of(accountId: string): Workspace[] {
    return this.table.filter((one) => one.accountId === accountId);
  }

  hostedBy(deviceId: string): boolean {
    return this.table.find((one) => one.host?.deviceId === deviceId) !== undefined;
  }

  hostOnline(workspace: Workspace): boolean {
    return workspace.host !== null && this.ctx.hub.isHosting(workspace.host.deviceId, workspace.id);
  }

  /** Refuses a report of a computer that no longer hosts the workspace under this epoch. */
  checkHost(workspace: Workspace, deviceId: string, epoch: unknown): void {
    if (workspace.host?.deviceId !== deviceId || workspace.host.epoch !== epoch) {
      fail(409, 'HOST_REPLACED', '本机已不是该空间的托管电脑');
    }
  }

  create(accountId: string, input: Readonly<Record<string, unknown>>): Workspace {
    const name = text(input.name).trim();
    if (!name) invalid('请填写空间名称');
    const cloud = input.storageMode === 'cloud';
    if (cloud && input.cloudConsentVersion !== CLOUD_POLICY.consentVersion) {
      fail(409, 'CLOUD_CONSENT_REQUIRED', '请先阅读并同意当前的云空间条款');
    }
    const now = this.ctx.iso();
    return this.table.put({
      id: randomUUID(),
      accountId,
      name,
      description: text(input.description),
      storageMode: cloud ? 'cloud' : 'local',
      cloudConsentVersion: cloud ? CLOUD_POLICY.consentVersion : null,
      excludePatterns: [],
      agentEnabled: true,
      agentDefaultPromptId: null,
      host: null,
      lastEpoch: 0,
      createdAt: now,
      updatedAt: now,
    });
  }

  /** Makes the device the host, under a new epoch unless it was the host already. */
  bind(workspace: Workspace, deviceId: string, takeover: boolean): Host {
    if (workspace.storageMode === 'cloud') {
      fail(409, 'CLOUD_SPACE_NO_HOST', '云空间的文件由服务端保存，不需要电脑托管');
    }
    const { host } = workspace;
    if (host?.deviceId === deviceId) return host;
    if (host && !takeover) {
      fail(409, 'HOST_ALREADY_BOUND', '该空间由另一台电脑托管', this.hostInfo(workspace, deviceId));
    }
    const epoch = workspace.lastEpoch + 1;
    const next: Host = { deviceId, epoch, boundAt: this.ctx.iso() };
    this.setHost(workspace, next);
    return next;
  }

  unbind(workspace: Workspace): void {
    if (workspace.host) this.setHost(workspace, null);
  }

  /** A device that was removed from the account hosts nothing any more. */
  releaseDevice(deviceId: string): void {
    for (const one of this.table.filter((workspace) => workspace.host?.deviceId === deviceId))
      this.unbind(one);
  }

  hostInfo(workspace: Workspace, askingDevice: string) {
    const { host } = workspace;
    return {
      workspaceId: workspace.id,
      hostDeviceId: host?.deviceId ?? null,
      hostDeviceName: host ? (this.ctx.accounts.devices.get(host.deviceId)?.name ?? null) : null,
      hostOnline: this.hostOnline(workspace),
      isMe: host?.deviceId === askingDevice,
      bindingEpoch: host?.epoch ?? null,
      boundAt: host?.boundAt ?? null,
    };
  }

  dto(workspace: Workspace) {
    const sizes = this.ctx.catalogue.sizeOf(workspace.id);
    const { hostDeviceId, hostDeviceName, hostOnline } = this.hostInfo(workspace, '');
    return {
      id: workspace.id,
      name: workspace.name,
      description: workspace.description,
      storageMode: workspace.storageMode,
      excludePatterns: workspace.excludePatterns,
      agentEnabled: workspace.agentEnabled,
      agentDefaultPromptId: workspace.agentDefaultPromptId,
      nodeCount: sizes.files,
      storageUsed: sizes.bytes,
      cloudUsedBytes: workspace.storageMode === 'cloud' ? sizes.bytes : 0,
      cloudConsentVersion: workspace.cloudConsentVersion,
      cloudLifecycle: 'normal',
      hostDeviceId,
      hostDeviceName,
      hostOnline,
      createdAt: workspace.createdAt,
      updatedAt: workspace.updatedAt,
    };
  }

  routes(api: Api): void {
    const own = (call: { accountId: string; params: Readonly<Record<string, string>> }): Workspace =>
      this.own(call.accountId, call.params.id ?? '');

    api.get('/api/v1/workspaces', ({ accountId }) => {
      const items = this.of(accountId).map((one) => this.dto(one));
      return { items, total: items.length };
    });
    api.post('/api/v1/workspaces', ({ accountId, body }) => this.dto(this.create(accountId, body)));
    api.get('/api/v1/workspaces/cloud-policy', ({ accountId }) => ({
      ...CLOUD_POLICY,
      usedBytes: this.cloudBytes(accountId),
    }));
    api.get('/api/v1/workspaces/:id', (call) => this.dto(own(call)));
    api.patch('/api/v1/workspaces/:id', (call) => {
      const { body } = call;
      const workspace = own(call);
      const name = typeof body.name === 'string' ? body.name.trim() : workspace.name;
      if (!name) invalid('请填写空间名称');
      const prompt = body.agentDefaultPromptId;
      return this.dto(
        this.table.put({
          ...workspace,
          name,
          description: typeof body.description === 'string' ? body.description : workspace.description,
          excludePatterns: Array.isArray(body.excludePatterns)
            ? texts(body.excludePatterns)
            : workspace.excludePatterns,
          agentEnabled: typeof body.agentEnabled === 'boolean' ? body.agentEnabled : workspace.agentEnabled,
          agentDefaultPromptId: prompt === undefined ? workspace.agentDefaultPromptId : text(prompt) || null,
          updatedAt: this.ctx.iso(),
        }),
      );
    });
    api.delete('/api/v1/workspaces/:id', (call) => {
      const workspace = own(call);
      this.unbind(workspace);
      this.table.delete(workspace.id);
      this.ctx.annotations.forget(workspace.id);
      this.ctx.proposals.forget(workspace.id);
      this.ctx.catalogue.forget(workspace.id);
      return { ok: true };
    });
    api.get('/api/v1/workspaces/:id/desktop-agent', (call) => this.desktopAgent(own(call)));
    api.delete('/api/v1/workspaces/:id/bindings/:deviceId', (call) => {
      const workspace = own(call);
      if (workspace.host?.deviceId === call.params.deviceId) this.unbind(workspace);
      return { ok: true };
    });

    api.get('/api/v1/private/workspaces/:id/host', (call) => this.hostInfo(own(call), call.caller.deviceId));
    api.post('/api/v1/private/workspaces/:id/host/bind', (call) => {
      const host = this.bind(own(call), call.caller.deviceId, call.body.takeover === true);
      return { bindingEpoch: host.epoch };
    });
    api.delete('/api/v1/private/workspaces/:id/host', (call) => {
      this.unbind(own(call));
      return { ok: true };
    });
  }

  /** The assistant of the hosting computer, as that computer last described it. */
  private desktopAgent(workspace: Workspace): DesktopAgentInfo {
    const { hostDeviceId, hostDeviceName, hostOnline } = this.hostInfo(workspace, '');
    const capability = (this.ctx.accounts.devices.get(hostDeviceId ?? '')?.capability ??
      null) as AgentCapability | null;
    const withPrice = (model: CapableModel) => {
      const known = model.source === 'nimbra' ? MODELS.find((one) => one.id === model.modelId) : undefined;
      return { ...model, description: known?.description ?? null, pricing: known?.pricing ?? null };
    };
    return {
      hostBound: hostDeviceId !== null,
      hostDeviceName,
      hostOnline,
      ready: hostOnline && capability?.ready === true,
      defaultModel: capability?.defaultModel ? withPrice(capability.defaultModel) : null,
      models: (capability?.models ?? []).map(withPrice),
    };
  }

  cloudBytes(accountId: string): number {
    return this.of(accountId)
      .filter((one) => one.storageMode === 'cloud')
      .reduce((sum, one) => sum + this.ctx.catalogue.sizeOf(one.id).bytes, 0);
  }

  private setHost(workspace: Workspace, host: Host | null): void {
    const before = workspace.host;
    this.table.put({ ...workspace, host, lastEpoch: host?.epoch ?? workspace.lastEpoch });
    if (before && before.deviceId !== host?.deviceId) {
      this.ctx.hub.endHosting(workspace.id);
      this.ctx.relay.hostReplaced(workspace.id);
      if (host)
        this.ctx.hub.toDevice(before.deviceId, 'private.host.replaced', { workspaceId: workspace.id });
    }
    this.ctx.hub.toAccount(workspace.accountId, 'private.host.changed', {
      workspaceId: workspace.id,
      hostDeviceId: host?.deviceId ?? null,
    });
  }
}
