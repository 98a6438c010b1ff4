/** What the kit for outside agents is written for. */
export interface KitContext {
  /** The bound folder, as an absolute path. */
  readonly root: string;
  readonly apiBase: string;
  readonly workspaceId: string;
  readonly workspaceName: string;
  /** The name under which a runner registers with the service. */
  readonly runnerName: string;
  /** The AppKey for agents outside the application; may be empty. */
  readonly token: string;
  readonly bridgeToken: string;
  readonly pollIntervalSeconds: number;
}

/** Where the bridge of this application listens, unless a test gives it another port. */
export const BRIDGE_URL = 'http://127.0.0.1:18650';
