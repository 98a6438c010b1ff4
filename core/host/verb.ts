import type { HostActivity, TrustRequest } from '../../common/records/host';
import type { LocalStore } from '../store/local-store';
import type { Trash } from '../sync/local-ops';
import type { ReviewDeps } from './chapter-review';
import type { HostedWorkspace } from './hosted-workspace';
import type { RecentText } from './recent-text';
import type { HubCalls, RelayRequest } from './relay-request';

export interface HostDeps extends ReviewDeps {
  /** The hub connection while it can carry calls. */
  hub(): HubCalls | null;
  workspace(id: string): HostedWorkspace | null;
  hostedWorkspaces(): readonly HostedWorkspace[];
  readonly store: LocalStore;
  /** The present time by the service's clock, which sets the deadlines of requests. */
  serviceTime(): number;
  ownDeviceId(): string;
  ownPublicKey(): string;
  readonly proposalDir: string;
  assistantSettings?(request: Readonly<Record<string, unknown>>): Promise<object>;
  readonly trash: Trash;
  onUntrustedApproval?(request: TrustRequest): void;
  onReplaced?(workspaceId: string): void;
  /** Called when this computer serves its folders and has taken up the requests that waited for it. */
  onServing?(): void;
  onActivity?(activity: HostActivity): void;
}

/** What a verb works with: a claimed request that may touch the folder. */
export interface VerbCall {
  readonly request: RelayRequest;
  readonly ws: HostedWorkspace;
  readonly args: Readonly<Record<string, unknown>>;
  readonly deps: HostDeps;
  readonly texts: RecentText;
}

export type Verb = (call: VerbCall) => Promise<void>;
