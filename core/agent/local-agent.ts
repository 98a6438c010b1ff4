import type { AgentChat, AgentChatMessage, AgentQueueSnapshot } from '../../common/agent/chats';
import type { ChatLiveSnapshot } from '../../common/agent/live';
import type { AgentStatusEntry } from '../../common/agent/pushes';
import type { RewindDirection, RewindPreview, RewindResult } from '../../common/agent/rewind';
import type { Pushes } from '../../common/channels';
import type { ModelRef } from '../../common/records/shared';
import type { WritingJobHost } from '../jobs/writing-job-host';
import type { ApiClient } from '../net/api-client';
import type { LocalStore } from '../store/local-store';
import type { AgentProviders } from './providers';
import type { SystemChange } from './rewind';
import type { OrvikRuntime } from './runtime';

/** The bound folder of a workspace whose sync engine runs on this computer. */
export interface HostedRoot {
  readonly workspaceId: string;
  readonly root: string;
}

export interface LocalAgentDeps {
  /** null: the runtime is not installed. */
  runtime(): OrvikRuntime | null;
  readonly providers: AgentProviders;
  api(): ApiClient;
  readonly store: LocalStore;
  hosted(workspaceId: string): HostedRoot | null;
  /** Where the runtime keeps the sessions of a workspace. */
  dataDir(workspaceId: string): string;
  /** The folder in which the general chat works, made on demand. */
  commonWorkspaceDir(): string;
  /** Follows up the changes of a run: answers the marks that it wrote into the book. */
  afterRun(workspaceId: string, changedFiles: readonly string[]): Promise<readonly SystemChange[]>;
  rewindBase(): string;
  writingJobs(): WritingJobHost | null;
  broadcast<C extends keyof Pushes>(channel: C, payload: Pushes[C]): void;
  log(message: string): void;
}

export interface SendOptions {
  /** Sends the last message again: its errors go, and it is not stored twice. */
  readonly retry?: boolean;
  /** Starts a new session of the runtime within the same chat. */
  readonly fresh?: boolean;
  /** Absolute paths. */
  readonly attachments?: readonly string[];
}

const coming = (): never => {
  throw new Error('本机助手还在搭建');
};

/** The assistant that lives on this computer: it works on the service's tasks and on the writer's chats. */
export class LocalAgent {
  constructor(readonly deps: LocalAgentDeps) {}

  start(): void {}
  stop(): void {}
  async poll(): Promise<void> {}
  async syncCloudModels(): Promise<void> {}
  async reportCapability(): Promise<void> {}
  status(): AgentStatusEntry[] {
    return [];
  }
  /** The gateway session that a workspace's page-run job holds. */
  delegatedSession(_workspaceId: string): string | null {
    return null;
  }

  chats(_workspaceId?: string): AgentChat[] {
    return coming();
  }
  messages(_chatId: string): AgentChatMessage[] {
    return coming();
  }
  async createChat(_workspaceId: string, _model?: ModelRef | null): Promise<AgentChat> {
    return coming();
  }
  async send(
    _chatId: string,
    _text: string,
    _model?: ModelRef | null,
    _options?: SendOptions,
  ): Promise<{ readonly started: true }> {
    return coming();
  }
  cancelChat(_chatId: string): boolean {
    return coming();
  }
  deleteChat(_chatId: string): void {}
  renameChat(_chatId: string, _title: string): void {}
  liveSnapshots(): Record<string, ChatLiveSnapshot> {
    return {};
  }
  async rewindPreview(_chatId: string, _rewindId: string): Promise<RewindPreview | null> {
    return coming();
  }
  async rewindApply(_chatId: string, _rewindId: string, _direction: RewindDirection): Promise<RewindResult> {
    return coming();
  }

  queue(_chatId: string): AgentQueueSnapshot {
    return coming();
  }
  async queueAdd(
    _chatId: string,
    _text: string,
    _model?: ModelRef | null,
  ): Promise<AgentQueueSnapshot & { readonly sentNow: boolean }> {
    return coming();
  }
  queueRemove(_chatId: string, _itemId: number): void {}
  queueClear(_chatId: string): void {}
  queueReorder(_chatId: string, _itemIds: readonly number[]): void {}
  queueResume(_chatId: string): void {}
  queueRunNow(_chatId: string, _itemId: number): void {}
  steer(_chatId: string, _text: string): { readonly accepted: boolean } {
    return coming();
  }
}
