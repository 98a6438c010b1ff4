import type { TaskLiveBuffer } from '../agent/live';
import type { ModelPresetReply } from '../records/provider';
import type { Ok, ServiceReply } from '../records/shared';
import type {
  AgentChoice,
  AgentRunner,
  AgentSnippet,
  AgentTask,
  AgentTaskFilter,
  AgentTaskStats,
  AgentToken,
  BridgeReport,
  CreatedAgentToken,
  KitReport,
  PromptTemplate,
  PromptTemplateDraft,
  SchedulerRequest,
  SchedulerResult,
  SelfTestReport,
} from '../records/task';
import type { UsageDay, UsageLifetime, UsageToday } from '../records/usage';
import type { AgentHandoff } from '../records/window';
import type { ById, InWorkspace, NoArg } from './table';

type Period = { readonly from?: string; readonly to?: string } | undefined;

/** What a kit is written with. */
type KitRequest = InWorkspace & {
  readonly workspaceName?: string;
  readonly token?: string;
  readonly pollIntervalSeconds?: number;
};

export interface AgentRequests {
  'agent:tasks': { arg: AgentTaskFilter | undefined; result: readonly AgentTask[] };
  'agent:task-stats': { arg: NoArg; result: AgentTaskStats };
  'agent:task-retry': { arg: ById & AgentChoice; result: ServiceReply };
  'agent:task-cancel': { arg: ById; result: ServiceReply };
  'agent:task-delete': { arg: ById; result: ServiceReply };
  'agent:runners': { arg: NoArg; result: readonly AgentRunner[] };
  'agent:runner-revoke': { arg: ById; result: ServiceReply };
  'agent:tokens': { arg: NoArg; result: readonly AgentToken[] };
  'agent:token-create': {
    arg: { readonly name: string; readonly scopes?: readonly string[] };
    result: CreatedAgentToken;
  };
  'agent:token-copy': { arg: ById; result: { readonly token: string | null } };
  'agent:token-revoke': { arg: ById; result: undefined };
  'agent:snippet': {
    arg: {
      readonly runner: string;
      readonly platform: string;
      readonly localRoot?: string;
      readonly workspaceId?: string;
    };
    result: AgentSnippet;
  };
  'agent:selftest': { arg: { readonly runner?: string } | undefined; result: SelfTestReport };
  'agent:prompts': { arg: NoArg; result: readonly PromptTemplate[] };
  'agent:prompt-create': { arg: { readonly body: PromptTemplateDraft }; result: PromptTemplate };
  'agent:prompt-update': {
    arg: ById & { readonly body: Partial<PromptTemplateDraft> };
    result: PromptTemplate;
  };
  'agent:prompt-clone': {
    arg: ById & { readonly code?: string; readonly name?: string };
    result: PromptTemplate;
  };
  'agent:prompt-delete': { arg: ById; result: ServiceReply };
  'agent:preset-query': {
    arg: { readonly model: string; readonly baseUrl?: string | null };
    result: ModelPresetReply;
  };
  'agent:bridge-status': { arg: NoArg; result: BridgeReport };
  'agent:write-file': { arg: KitRequest & { readonly runnerName?: string }; result: KitReport };
  'agent:orvik-preview': {
    arg: KitRequest;
    result: { readonly content: string; readonly root: string; readonly report: KitReport };
  };
  'agent:install-scheduler': { arg: SchedulerRequest; result: SchedulerResult };
  'agent:usage-today': { arg: NoArg; result: UsageToday };
  /** Days as year-month-day. */
  'agent:usage-daily': { arg: Period; result: readonly UsageDay[] };
  'agent:usage-lifetime': { arg: NoArg; result: UsageLifetime };
  'agent-live:open': { arg: { readonly taskId: string }; result: Ok };
  'agent-live:snapshot': {
    arg: { readonly taskId: string };
    result: { readonly snapshot: TaskLiveBuffer | null };
  };
  /** Answers a hand-off once: taking it clears it. */
  'agent-center:take-handoff': { arg: NoArg; result: { readonly handoff: AgentHandoff | null } };
}
