import { memo } from 'react';
import type { AgentChatMessage } from '../../common/agent/chats';
import type { FailureAction } from '../../common/agent/failure';
import { failureFromText } from '../state/agent-notices';
import { toast } from '../state/app-store';
import { invoke } from '../state/request';
import { AgentChangeSummary } from './AgentChangeSummary';
import { AgentErrorCard, StoppedLine } from './AgentErrorCard';
import { attachmentTitle } from './chat-attachments';
import { loadMessages, newChat } from './chat-loads';
import { retryLast } from './chat-send';
import { useChat } from './chat-store';
import { goTo } from './go-to';
import { AgentMessageBlock } from './MessageBlocks';
import styles from './MessageBlocks.module.css';
import { parseMeta } from './message-meta';
import { ReasoningBlock } from './ReasoningBlock';

const reveal = (path: string) =>
  invoke('file:reveal', { workspaceId: useChat.getState().wsId, path }).catch(() =>
    toast('err', '打不开这个文件（可能已被移走或已撤销）'),
  );

const dismiss = (id: number) =>
  useChat.setState(({ dismissed }) => ({ dismissed: new Set(dismissed).add(id) }));

const ACT: Readonly<Record<FailureAction, () => unknown>> = {
  retry: retryLast,
  switchModel: () => useChat.setState(({ pickSignal }) => ({ pickSignal: pickSignal + 1 })),
  settings: () => goTo('settings'),
  newChat,
};

export const messageAnchor = (id: number) => `lc-msg-${id}`;

interface StoredMessageProps {
  message: AgentChatMessage;
  /** The turn that this message ended can be sent again. */
  canRetry: boolean;
  /** Something runs in this space. */
  busy: boolean;
}

export const StoredMessage = memo(function StoredMessage({ message, canRetry, busy }: StoredMessageProps) {
  return (
    <div id={messageAnchor(message.id)}>
      {message.role === 'error' ? (
        <ErrorMessage message={message} canRetry={canRetry} />
      ) : (
        <SaidMessage message={message} busy={busy} />
      )}
    </div>
  );
});

function ErrorMessage({ message, canRetry }: Omit<StoredMessageProps, 'busy'>) {
  const { id, content } = message;
  const isDismissed = useChat(({ dismissed }) => dismissed.has(id));
  const meta = parseMeta(message);
  if (isDismissed) return null;
  if (meta.cancelled) return <StoppedLine canRetry={canRetry} onRetry={retryLast} />;
  return (
    <AgentErrorCard
      failure={meta.failure ?? failureFromText(content)}
      content={content}
      canRetry={canRetry}
      onAction={(action) => ACT[action]()}
      onDismiss={() => dismiss(id)}
    />
  );
}

function SaidMessage({ message, busy }: Omit<StoredMessageProps, 'canRetry'>) {
  const { chat_id: chatId, content } = message;
  const meta = parseMeta(message);
  const { attachments, reasoning, reasoningMs = 0, changes, rewind } = meta;
  const isUser = message.role === 'user';
  const names = isUser && attachments?.map(({ name }) => attachmentTitle(name)).join('、');
  return (
    <AgentMessageBlock
      role={isUser ? 'user' : 'assistant'}
      content={content}
      meta={meta}
      before={
        names ? (
          <p className={styles.meta}>📎 {names}</p>
        ) : (
          reasoning && <ReasoningBlock text={reasoning} ms={reasoningMs} />
        )
      }
      after={
        changes &&
        changes.length > 0 && (
          <AgentChangeSummary
            chatId={chatId}
            changes={changes}
            rewind={rewind}
            busy={busy}
            onReveal={reveal}
            onDone={(text) => {
              toast('ok', text);
              void loadMessages(chatId);
            }}
            onError={(text) => {
              toast('err', text);
              void loadMessages(chatId);
            }}
          />
        )
      }
    />
  );
}
