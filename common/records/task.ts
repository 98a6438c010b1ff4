import type { AnchorStatus } from './annotation';
import type { ModelRef, Priority } from './shared';

/** Who works on an annotation: the hosting computer, the service, or an outside agent. */
export type AgentExecutor = 'desktop' | 'cloud' | 'client';

/** A task of the service that hands an annotation or a job to an assistant; any field may be missing. */
export interface AgentTask {
  readonly id: string;
  readonly shortId?: string;
  readonly workspaceId?: string;
  readonly nodeId?: string;
  readonly filePath?: string;
  readonly lines?: string;
  readonly status: string;
  readonly executor?: string;
  readonly modelName?: string | null;
  readonly resolvedModel?: string | null;
  readonly priority?: Priority;
  readonly attempts?: number;
  /** 0: no limit. */
  readonly maxAttempts?: number;
  readonly nextRetryAt?: string | null;
  readonly lastError?: string | null;
  readonly errorCode?: string | null;
  readonly resultSummary?: string | null;
  readonly durationMs?: number | null;
  readonly createdAt?: string;
}

export interface AgentTaskFilter {
  readonly workspaceId?: string;
  readonly status?: string;
  readonly limit?: number;
}

export interface AgentTaskStats {
  readonly queued: number;
  readonly running: number;
  readonly succeeded: number;
  readonly failed: number;
}

/** Without executor and model the last round's are kept. */
export interface AgentChoice {
  readonly executor?: AgentExecutor;
  /** "providerId/modelId". */
  readonly model?: string;
  readonly skillIds?: readonly string[];
}

export interface TaskUsage {
  readonly trafficBytes: number;
  readonly costCny: number;
  /** Estimated from the task's time window. */
  readonly approximate: boolean;
}

/** A task that the service addressed to this computer. */
export interface DesktopTask {
  readonly id: string;
  readonly shortId: string;
  readonly workspaceId: string;
  /** "queued" waits to be claimed; any other value was claimed by this computer earlier. */
  readonly status: string;
  readonly model?: string | ModelRef | null;
  readonly filePath: string;
}

export interface TaskReply {
  /** "agent", "human", or another value for the system. */
  readonly authorKind: string;
  readonly body: string;
  readonly createdAt: string;
}

export interface TaskSkill {
  readonly key: string;
  readonly name: string;
  readonly description?: string;
  readonly body?: string;
}

export interface DesktopTaskClaim {
  readonly shortId: string;
  readonly filePath: string;
  /** The gateway session that the service opened for this task. */
  readonly sessionId?: string | null;
  readonly annotation: {
    readonly id: string;
    readonly shortId: string;
    /** May carry a writing-job marker. */
    readonly body: string;
    /** Not above 0: the whole file. */
    readonly startLine: number;
    readonly endLine: number;
    readonly anchorStatus?: AnchorStatus;
    readonly quote?: string | null;
  };
  readonly replies?: readonly TaskReply[];
  readonly skills?: readonly TaskSkill[];
}

export interface DesktopTaskCompletion {
  readonly resultKind: 'edited_file' | 'suggestion';
  readonly summary: string;
  readonly replyBody: string;
  readonly annotationStatus: 'resolved' | 'waiting_user';
}

export interface DesktopTaskFailure {
  readonly errorCode: string;
  readonly errorMessage: string;
  readonly retryable: boolean;
}

export interface PromptTemplate {
  readonly id?: string;
  readonly code: string;
  readonly name: string;
  readonly description: string;
  readonly content: string;
  readonly scope: string;
  /** Only false marks a template of the user. */
  readonly isBuiltin?: boolean;
}

export interface PromptTemplateDraft {
  readonly code: string;
  readonly name: string;
  readonly description?: string;
  readonly content: string;
  readonly scope?: string;
}

/** A token with which an agent outside the application works on the account's tasks. */
export interface AgentToken {
  readonly id: string;
  readonly name: string;
  readonly tokenPrefix: string;
  readonly scopes?: readonly string[];
  readonly createdAt?: string;
  readonly lastUsedAt?: string | null;
}

export interface CreatedAgentToken extends AgentToken {
  /** In clear, in this reply only. */
  readonly token: string;
}

export interface AgentRunner {
  readonly id: string;
  readonly name: string;
  readonly lastSeenAt?: string | null;
}

export interface AgentSnippet {
  readonly content: string;
}

interface SelfTestStep {
  readonly name: string;
  readonly pass: boolean;
  readonly message?: string;
}

export interface SelfTestReply {
  readonly steps: readonly SelfTestStep[];
}

export interface SelfTestReport extends SelfTestReply {
  readonly pass: boolean;
  readonly apiBase: string;
}

/** The loopback bridge for agents outside the application. */
export interface BridgeStatus {
  readonly running: boolean;
  readonly port: number;
  readonly url: string;
  readonly bridgeTokenPreview: string;
  readonly sseClients: number;
  readonly uptimeSec: number;
  readonly lastError: string;
}

export interface BridgeReport extends BridgeStatus {
  readonly boundWorkspaces: readonly string[];
}

export interface KitReport {
  readonly written: readonly string[];
  readonly preserved: readonly string[];
  readonly templateUpdateAvailable: boolean;
}

export interface SchedulerRequest {
  readonly workspaceId: string;
  /** "windows", "macos", anything else for cron. */
  readonly platform: string;
  readonly runnerName: string;
  readonly token: string;
  readonly pollIntervalSeconds: number;
}

export interface SchedulerResult {
  readonly ok: boolean;
  readonly scriptPaths: readonly string[];
  readonly scheduleFile: string | null;
  readonly applyCommand: string | null;
  readonly message: string;
}
