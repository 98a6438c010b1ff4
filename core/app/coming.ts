// Stands where services of the core are still being built.
import type { HostInfo, TrustRequest } from '../../common/records/host';
import type { IndexReporter } from '../sync/reporter';

void ({} as HostInfo);

export interface HostedWorkspace {
  readonly workspaceId: string;
  readonly root: string;
  readonly epoch: number;
  readonly indexer: IndexReporter;
  isExcluded(rel: string, isDir: boolean): boolean;
}

export interface ChapterReviewWrite {
  readonly path: string;
  readonly marked: Uint8Array;
}

interface HostDeps {
  hub(): unknown;
  workspace(id: string): HostedWorkspace | null;
  hostedWorkspaces(): HostedWorkspace[];
  store: unknown;
  ownDeviceId(): string;
  ownPublicKey(): string;
  proposalDir: string;
  manuscriptContext(workspaceId: string): Promise<unknown>;
  onChapterChanged(workspaceId: string, chapter: number, path: string): void;
  assistantSettings(request: Readonly<Record<string, unknown>>): Promise<unknown>;
  trash(abs: string): Promise<void>;
  onUntrustedApproval(request: TrustRequest): void;
  onReplaced(workspaceId: string): void;
  onActivity(activity: never): void;
  log(message: string): void;
}

export class HostService {
  constructor(readonly deps: HostDeps) {}
  onAssigned(_event: { readonly requestId: string }): void {}
  onCancelled(_event: { readonly requestId: string }): void {}
  async onConnected(): Promise<void> {}
  async resolveSafe(_hosted: HostedWorkspace, path: string): Promise<string> {
    return path;
  }
  async markChangedChapters(
    _hosted: HostedWorkspace,
    _changed: readonly string[],
  ): Promise<readonly ChapterReviewWrite[]> {
    return [];
  }
}

export async function writeAgentTemplates(_context: unknown): Promise<void> {}
