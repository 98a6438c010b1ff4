/** A draft that waits for the agent-centre window. */
export interface AgentHandoff {
  readonly draft: string;
  readonly workspaceId: string | null;
  readonly stage: string | null;
  readonly chatId: string | null;
  readonly autoSend: boolean;
  /** It brings material for the talk that is open, and is no task of its own. */
  readonly isMaterial: boolean;
  readonly id: number;
}

export interface DocTarget {
  readonly nodeId: string;
  readonly workspaceId: string;
  readonly path: string;
}

export interface ComposerTarget extends DocTarget {
  readonly start: number;
  readonly end: number;
  readonly whole: boolean;
}
