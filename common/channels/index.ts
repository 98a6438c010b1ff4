import type { AccountRequests } from './account';
import type { AgentRequests } from './agent';
import type { AnnotationRequests } from './annotation';
import type { AppRequests, GatewayRequests } from './app';
import type { CloudWriterRequests } from './cloud-writer';
import type { CoverRequests } from './cover';
import type { FileRequests, NodeRequests } from './file';
import type { HookRequests } from './hooks';
import type { HostRequests, ProposalRequests } from './host';
import type { KnowledgeRequests, PlanRequests } from './knowledge';
import type { LibraryRequests } from './library';
import type { LocalAgentRequests } from './local-agent';
import type { EXTRA_PUSH, Ipc, Push } from './names';
import type { OcrRequests } from './ocr';
import type { Pushes } from './pushes';
import type { ShelfRequests } from './shelf';
import type { ShellRequests } from './shell';
import type { SyncRequests } from './sync';
import type { BindingRequests, WorkspaceRequests } from './workspace';
import type { WritingJobRequests } from './writing-job';

export { Ipc } from './names';
export type { Pushes } from './pushes';

/** Every request channel with what a window sends and what the core answers. */
export interface Requests
  extends AccountRequests,
    WorkspaceRequests,
    BindingRequests,
    ShellRequests,
    FileRequests,
    NodeRequests,
    AnnotationRequests,
    KnowledgeRequests,
    PlanRequests,
    LibraryRequests,
    OcrRequests,
    HookRequests,
    AgentRequests,
    LocalAgentRequests,
    CloudWriterRequests,
    SyncRequests,
    HostRequests,
    ProposalRequests,
    ShelfRequests,
    AppRequests,
    GatewayRequests,
    WritingJobRequests,
    CoverRequests {}

/** The result that belongs to the argument given, where a channel answers in more than one way. */
export type ResultFor<C extends keyof Requests, Arg> = Requests[C] extends infer Way
  ? Way extends { arg: infer Takes; result: infer Result }
    ? Arg extends Takes
      ? Result
      : never
    : never
  : never;

type RequestName = (typeof Ipc)[keyof typeof Ipc];
type PushName = (typeof Push)[keyof typeof Push] | (typeof EXTRA_PUSH)[number];

type None<Name extends never> = Name;

/** Names that only one side knows: a channel without a type, or a type without a channel, stops the build. */
export type Unmatched =
  | None<Exclude<RequestName, keyof Requests>>
  | None<Exclude<keyof Requests, RequestName>>
  | None<Exclude<PushName, keyof Pushes>>
  | None<Exclude<keyof Pushes, PushName>>;
