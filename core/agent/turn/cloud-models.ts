import { messageOf } from '../../../common/errors';
import type { AgentRunResult } from '../driver/runtime';
import type { ResolvedModel } from '../models/providers';
import type { LocalAgentDeps } from './agent-deps';

const REFUSED_KEY = /\b401\b|unauthori[sz]ed|invalid.{0,20}key|网关密钥/i;

/** Keeps the service's models on this computer in step, and tells the service what this computer can do. */
export class CloudModels {
  constructor(private readonly deps: Pick<LocalAgentDeps, 'providers' | 'api' | 'broadcast' | 'log'>) {}

  async reportCapability(): Promise<void> {
    const { providers, api, log } = this.deps;
    try {
      await api().putAgentCapability(await providers.capability());
    } catch (error) {
      log(`上报 Agent 能力失败：${messageOf(error)}`);
    }
  }

  async sync(): Promise<void> {
    const { providers, broadcast, log } = this.deps;
    try {
      const { changed, keyIssued } = await providers.syncCloud();
      await this.reportCapability();
      if (changed || keyIssued) broadcast('agent:providers-changed', {});
    } catch (error) {
      log(`同步云端助手失败：${messageOf(error)}`);
    }
  }

  /** After a run that the gateway refused: its key may have been revoked, and a new one can be had. */
  checkKey({ managed }: ResolvedModel, { ok, failure, error }: AgentRunResult): void {
    if (ok || !managed) return;
    if (failure?.kind === 'auth' || REFUSED_KEY.test(error ?? '')) void this.renewKey();
  }

  private async renewKey(): Promise<void> {
    const { providers, broadcast, log } = this.deps;
    try {
      await providers.syncCloud();
      await this.reportCapability();
      broadcast('agent:providers-changed', {});
    } catch (error) {
      log(`重新同步云端密钥失败：${messageOf(error)}`);
    }
  }
}
