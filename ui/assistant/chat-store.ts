import { create } from 'zustand';
import type {
  AgentChat,
  AgentChatMessage,
  AgentQueueSnapshot,
  ChatAttachment,
} from '../../common/agent/chats';
import type { AgentStatusEntry } from '../../common/agent/pushes';
import type { ModelRef } from '../../common/records/shared';
import { useApp } from '../state/app-store';
import type { ChatModel } from '../state/chat-models';
import { isLocallyHosted } from '../state/host-state';
import { modelKey } from '../state/model-routes';
import { keepUnsaved, placeOf, readUnsaved } from '../state/unsaved';
import { IS_AGENT_CENTER_WINDOW } from '../state/window-kind';
import type { ConfirmRequest } from '../widgets/confirm';
import { useAgentLive } from './agent-live';
import {
  chooseModel,
  type ManualModel,
  type PendingRoute,
  type RoutedModel,
  type RouteMiss,
} from './model-choice';

/** Where the prompt in the message field came from. */
export interface HandoffSource {
  readonly workspaceId: string | null;
  readonly stage: string | null;
  /** The prompt goes on with what was said in its chat; any other prompt says all that its task needs. */
  readonly goesOn?: boolean;
  /** When it came. */
  readonly at?: number;
}

/** What waits to be sent. */
export interface Draft {
  readonly input: string;
  readonly attaches: readonly ChatAttachment[];
  readonly handoffSource: HandoffSource | null;
}

/** A message that is on its way. */
export interface Outgoing {
  readonly text: string;
  /** The chat that has it in the end; null when it could not be sent. */
  readonly arrival: Promise<string | null>;
}

type By<Value> = Readonly<Record<string, Value>>;

export interface ChatState extends Draft {
  /** The hosted space that the panel works in; empty when there is none. */
  readonly wsId: string;
  readonly activeId: string | null;
  /** By space; absent until its chats were read. */
  readonly chats: By<readonly AgentChat[]>;
  /** By chat; absent until its messages were read. */
  readonly messages: By<readonly AgentChatMessage[]>;
  readonly queues: By<AgentQueueSnapshot>;
  /** The spaces and chats whose last read failed. */
  readonly failed: By<true>;
  readonly models: readonly ChatModel[];
  readonly defaultModel: ModelRef | null;
  /** No answer about the models yet. */
  readonly modelsLoading: boolean;
  readonly manualModel: ManualModel | null;
  readonly routed: RoutedModel | null;
  readonly routeMiss: RouteMiss | null;
  readonly pendingRoute: PendingRoute | null;
  /** Changes with every change of the draft: a send takes away only what it sent. */
  readonly draftRevision: number;
  readonly sending: Outgoing | null;
  /** The author is being asked what should become of the queue. */
  readonly sendConfirm: boolean;
  /** The question whether a handed-over prompt may replace the draft. */
  readonly question: ConfirmRequest | null;
  /** Until when a handed-over prompt may send itself. */
  readonly autoSendUntil: number | null;
  /** Error messages that the user closed. */
  readonly dismissed: ReadonlySet<number>;
  /** Raised to open the model picker. */
  readonly pickSignal: number;
  /** Raised to put the focus into the message field. */
  readonly focusSignal: number;
}

const draftPlace = () => placeOf(null, `chat/${IS_AGENT_CENTER_WINDOW ? 'center' : 'main'}`);
const NO_DRAFT: Draft = { input: '', attaches: [], handoffSource: null };

const storedDraft = (): Draft => ({ ...NO_DRAFT, ...(readUnsaved(draftPlace()) as Draft | undefined) });

let place = draftPlace();

/** The assistant chat of this window. It outlives the panel that shows it, and its draft the window. */
export const useChat = create<ChatState>()(() => ({
  ...storedDraft(),
  wsId: '',
  activeId: null,
  chats: {},
  messages: {},
  queues: {},
  failed: {},
  models: [],
  defaultModel: null,
  modelsLoading: true,
  manualModel: null,
  routed: null,
  routeMiss: null,
  pendingRoute: null,
  draftRevision: 0,
  sending: null,
  sendConfirm: false,
  question: null,
  autoSendUntil: null,
  dismissed: new Set(),
  pickSignal: 0,
  focusSignal: 0,
}));

useChat.subscribe(({ input, attaches, handoffSource }, before) => {
  if (input === before.input && attaches === before.attaches && handoffSource === before.handoffSource)
    return;
  const isEmpty = input === '' && attaches.length === 0;
  keepUnsaved(place, isEmpty ? undefined : { input, attaches, handoffSource });
});

// Another account finds its own draft in the field, not that of the account before.
useApp.subscribe(({ profile }, before) => {
  if (profile === before.profile || draftPlace() === place) return;
  place = draftPlace();
  useChat.setState(storedDraft());
});

export const EMPTY_QUEUE: AgentQueueSnapshot = { items: [], paused: null };

export const activeChat = ({ chats, wsId, activeId }: ChatState): AgentChat | null =>
  chats[wsId]?.find(({ id }) => id === activeId) ?? null;

/** The model of the next message. */
export const currentModel = (state: ChatState): ChatModel | undefined => {
  const { models, wsId, activeId, routed, manualModel, defaultModel } = state;
  const { provider_id = '', model_id = '' } = activeChat(state) ?? {};
  const chat = activeId ? { id: activeId, provider_id, model_id } : null;
  return chooseModel(models, { workspaceId: wsId, chat, routed, manual: manualModel, defaultModel });
};

export const currentModelKey = (state: ChatState): string => {
  const model = currentModel(state);
  return model ? modelKey(model.ref) : '';
};

/** Whether a prompt may go to the assistant of this space. */
export const handoffMatchesWorkspace = (source: HandoffSource | null, wsId: string): boolean =>
  !source?.workspaceId || source.workspaceId === wsId;

export const hostedSpaces = () => useApp.getState().workspaces.filter(isLocallyHosted);

/** What the local agent does in a space. */
export const runIn = (running: readonly AgentStatusEntry[], wsId: string): AgentStatusEntry | undefined =>
  running.find(({ workspaceId }) => workspaceId === wsId);

export const busyHere = (): AgentStatusEntry | undefined =>
  runIn(useAgentLive.getState().running, useChat.getState().wsId);

const runsChat =
  (chatId: string | null) =>
  ({ running, lives }: ReturnType<typeof useAgentLive.getState>): boolean =>
    chatId !== null && (chatId in lives || running.some(({ kind, id }) => kind === 'chat' && id === chatId));

/** Whether a turn of this chat runs, or was just sent. */
export const isRunning = (chatId: string | null): boolean => runsChat(chatId)(useAgentLive.getState());
export const useIsRunning = (chatId: string | null): boolean => useAgentLive(runsChat(chatId));

/** The user's own choice for the next messages of this chat. */
export const pickModel = (key: string) =>
  useChat.setState(({ wsId, activeId }) => ({
    manualModel: { workspaceId: wsId, chatId: activeId, key },
    routed: null,
    routeMiss: null,
  }));

/** Changes the draft as the user does. */
export const editDraft = (input: string, rest: Partial<ChatState> = {}) =>
  useChat.setState(({ draftRevision, handoffSource }) => ({
    input,
    draftRevision: draftRevision + 1,
    handoffSource: input.trim() ? handoffSource : null,
    ...rest,
  }));

export const focusField = () => useChat.setState(({ focusSignal }) => ({ focusSignal: focusSignal + 1 }));
