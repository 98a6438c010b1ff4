import type {
  AgentChatEventPayload,
  AgentQueueChanged,
  AgentStatusEntry,
  TaskLiveEventPayload,
} from '../agent/pushes';
import type { HostActivity, HostInfo, TrustRequest } from '../records/host';
import type { HubState, ServerEvent } from '../records/server-event';
import type { SyncStatusSnapshot, SyncStopped } from '../records/sync';
import type { AgentHandoff } from '../records/window';
import type { WritingJobMessage } from '../records/writing-job';
import type { InWorkspace } from './table';

type Nothing = Readonly<Record<string, never>>;

export interface Pushes {
  'sync:status-changed': SyncStatusSnapshot | SyncStopped;
  'sync:status-removed': InWorkspace;
  'sync:relocated': InWorkspace & { readonly count: number };
  'ws:state': { readonly state: HubState };
  'ws:event': ServerEvent;
  'auth:expired': Nothing;
  'auth:signed-out': Nothing;
  'menu:export-logs': Nothing;
  /** What was not written to this computer's disk, and why; null once it is. */
  'store:saved': { readonly failure: string | null };
  'bind-request': { readonly path: string };
  'host:state': InWorkspace &
    (
      | { readonly role: 'host'; readonly bindingEpoch: number }
      | { readonly role: 'remote'; readonly info: HostInfo | null }
    );
  'host:trust-request': TrustRequest;
  'host:activity': HostActivity;
  'sync:chapters-moved': Nothing;
  'writing:chapter-changed': InWorkspace & { readonly chapter: number; readonly path: string };
  'agent:chat-event': AgentChatEventPayload;
  'agent:local-status': readonly AgentStatusEntry[];
  'agent:queue-changed': AgentQueueChanged;
  'agent:local-task': TaskLiveEventPayload;
  'agent:providers-changed': Nothing;
  'agent-center:handoff': AgentHandoff;
  'book-cover:changed': InWorkspace;
  'writing-job': WritingJobMessage;
  // These names are kept for listeners; nothing is ever sent under them.
  'agent:task': never;
  'tray:menu': never;
  'ocr:progress': never;
}
