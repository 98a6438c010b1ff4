import type { ModelRef } from './shared';

export const API_TYPES = ['openai-chat-completions', 'anthropic-messages', 'openai-responses'] as const;

/** The request form that a provider's endpoint speaks. */
export type ApiType = (typeof API_TYPES)[number];

/** Capabilities that the user entered by hand for one model. */
export interface ModelManual {
  readonly contextWindow: number;
  readonly maxOutputTokens: number;
  readonly supportsImage: boolean;
  readonly supportsVideo: boolean;
  readonly supportsPdf: boolean;
  readonly supportsJsonSchemaOutput: boolean;
  readonly supportsNativeWebSearch: boolean;
  readonly supportsMidConversationSystem: boolean;
  readonly reasoningLevels: readonly string[];
  readonly reasoningLevelMap: string;
}

/** Points per million tokens. */
export interface ModelPricing {
  readonly billedInPointsPerMTok?: number;
  readonly billedOutPointsPerMTok?: number;
  readonly billedCacheReadPointsPerMTok?: number;
  readonly billedCacheWritePointsPerMTok?: number;
  readonly billedCacheWrite1hPointsPerMTok?: number;
}

export interface ProviderModel {
  readonly id: string;
  readonly name?: string;
  readonly manual?: ModelManual;
  /** Of managed providers only, like `pricing`. */
  readonly description?: string;
  readonly pricing?: ModelPricing | null;
}

export interface AgentProvider {
  readonly id: string;
  readonly name: string;
  readonly apiType: ApiType;
  readonly baseUrl: string;
  readonly models: readonly ProviderModel[];
  readonly enabled: boolean;
  /** Serves book covers only. */
  readonly imageOnly?: boolean;
  /** Kept in step with the service's gateway; the user cannot edit it. */
  readonly managed?: 'nimbra';
}

export interface AgentProviderSettings {
  readonly providers: readonly AgentProvider[];
  readonly defaultModel: ModelRef | null;
  /** Whether tasks from other devices may run shell commands. */
  readonly allowRemoteCommands: boolean;
}

export interface AgentProviderView extends AgentProvider {
  readonly hasKey: boolean;
}

export interface AgentProvidersView extends AgentProviderSettings {
  readonly providers: readonly AgentProviderView[];
}

/** A provider as a form sends it; the registry checks it. */
export interface ProviderDraft {
  /** Empty or absent for a new provider. */
  readonly id?: string;
  readonly name: string;
  readonly apiType: ApiType;
  readonly baseUrl: string;
  readonly models: readonly {
    readonly id: string;
    readonly name?: string;
    readonly manual?: ModelManual | null;
  }[];
  readonly enabled?: boolean;
  readonly imageOnly?: boolean;
}

/** What a connection test needs of a provider that is not stored yet. */
export interface ProviderTestDraft {
  readonly id?: string;
  readonly name?: string;
  readonly apiType: ApiType;
  readonly baseUrl: string;
}

export interface AssistantTestResult {
  readonly ok: boolean;
  readonly response: string;
  readonly error?: string | null;
  readonly ms: number;
  readonly inputTokens: number;
  readonly outputTokens: number;
}

export interface CloudModelSync {
  /** Entries of the catalogue. */
  readonly models: number;
  readonly keyIssued: boolean;
  readonly changed: boolean;
}

export type ModelSource = 'nimbra' | 'nimbra-image' | 'custom' | 'custom-image';

export interface CapableModel extends ModelRef {
  readonly label: string;
  readonly source: ModelSource;
}

/** What this computer's agent reports to the service: never a key, never an address. */
export interface AgentCapability {
  readonly ready: boolean;
  readonly runtime: string;
  readonly appVersion: string;
  readonly defaultModel: CapableModel | null;
  readonly models: readonly CapableModel[];
  readonly allowRemoteCommands: boolean;
}

export type RuntimeStatus =
  | { readonly available: true; readonly version: string; readonly commit: string }
  | { readonly available: false };

export interface DesktopAgentModel extends ModelRef {
  readonly label?: string;
  readonly description?: string | null;
  readonly pricing?: ModelPricing | null;
  readonly source: string;
}

/** The assistant of the computer that hosts a workspace. */
export interface DesktopAgentInfo {
  readonly hostBound: boolean;
  readonly hostDeviceName: string | null;
  readonly hostOnline: boolean;
  readonly ready: boolean;
  readonly defaultModel: DesktopAgentModel | null;
  readonly models: readonly DesktopAgentModel[];
  /** Only in a record that a window makes itself when the state could not be read. */
  readonly error?: string;
}

/** What the service knows about a model id; any field may be missing. */
export interface ModelPreset {
  readonly displayName?: string;
  readonly provider?: string;
  readonly contextWindow?: number;
  readonly maxOutputTokens?: number;
  readonly supportsImage?: boolean;
  readonly supportsVideo?: boolean;
  readonly supportsPdf?: boolean;
  readonly supportsJsonSchemaOutput?: boolean;
  readonly supportsMidConversationSystem?: boolean;
  /** Levels separated by commas. */
  readonly reasoningLevels?: string;
  readonly suggestBaseUrl?: string;
  readonly suggestApiType?: string;
}

export interface ModelPresetReply {
  readonly matched: ModelPreset | null;
  /** Stage key to the id of a gateway model. */
  readonly stageRecommended?: Readonly<Record<string, string>>;
}
