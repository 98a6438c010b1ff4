import { useEffect, useMemo, useRef } from 'react';
import { useBooks } from '../book/book-state';
import { toast, useApp } from '../state/app-store';
import { ellipsizePath } from '../state/host-state';
import { invoke } from '../state/request';
import { bookTitle, buildScopeRows, type ScopeRow } from '../state/scope-rows';
import { Badge } from '../widgets/Badge';
import { BookScopePicker } from '../widgets/BookScopePicker';
import { Button } from '../widgets/Button';
import { EmptyState } from '../widgets/EmptyState';
import { IconButton } from '../widgets/IconButton';
import { IconExternalLink, IconFolder, IconHardDrive, IconPlus, IconRobot } from '../widgets/icons';
import { AgentQueue } from './AgentQueue';
import { AgentStatusPanel } from './AgentStatusPanel';
import { useAgentLive } from './agent-live';
import { ChatInput } from './ChatInput';
import { ChatList } from './ChatList';
import { ChatThread } from './ChatThread';
import { followHandoffs } from './chat-handoff';
import { followCore, newChat, openSpace } from './chat-loads';
import { queueCall, queueEdit, queueOf, steerQueued } from './chat-send';
import { activeChat, useChat, useIsRunning } from './chat-store';
import { goTo } from './go-to';
import styles from './LocalAgentChatPanel.module.css';
import { parseMeta } from './message-meta';

/** The chat with the assistant that works in the folder of a book on this computer. */
export function LocalAgentChatPanel() {
  const available = useAgentLive((live) => live.available);
  const booted = useApp((app) => app.booted);
  const workspaces = useApp((app) => app.workspaces);
  const { books } = useBooks();
  const { rows, others } = useMemo(() => buildScopeRows(workspaces, books), [workspaces, books]);
  const names = useMemo(
    () => new Map([...workspaces, ...books].map(({ id, name }) => [id, name])),
    [workspaces, books],
  );
  const latestNames = useRef(names);
  useEffect(() => {
    latestNames.current = names;
  });
  useEffect(() => {
    const stops = [followCore(), followHandoffs(() => latestNames.current)];
    return () => {
      for (const stop of stops) stop();
    };
  }, []);
  const wsId = useChat((chat) => chat.wsId);
  const hasCloudBook = useApp(({ workspaces }) =>
    workspaces.some(({ storageMode }) => storageMode === 'cloud'),
  );

  if (available === false) {
    return (
      <EmptyState icon={<IconRobot size={22} />} title="云端助手运行时不可用">
        安装包缺少运行时组件，请重新安装栖墨。
      </EmptyState>
    );
  }
  if (rows.length === 0 && !booted) return <EmptyState kind="loading" title="正在读取本机托管空间…" />;
  if (rows.length === 0) {
    return (
      <EmptyState
        icon={<IconHardDrive size={22} />}
        title="云端助手 只能操作由本机托管的空间文件夹"
        action={
          <Button variant="primary" onClick={() => goTo('sync')}>
            去「目录与托管」
          </Button>
        }
      >
        在「目录与托管」里把空间绑定到本机文件夹（或接管托管）后，就能在这里让 云端助手 读写整个空间。
        {hasCloudBook && '云空间的书不能绑定：在九步规划和章节结算里点「交给云端助手」，由云端写作来做。'}
      </EmptyState>
    );
  }
  const scope = rows.find(({ id }) => id === wsId);
  const scopeLabel = scope
    ? scope.isBook
      ? bookTitle(scope.title, true)
      : `「${scope.title}」`
    : '这个空间';
  return (
    <div className={styles.panel}>
      <aside className={styles.side} aria-label="书与会话">
        <BookScopePicker
          rows={rows}
          others={others}
          value={wsId}
          onChange={openSpace}
          onManage={() => goTo('sync')}
        />
        <Button icon={<IconPlus />} onClick={newChat}>
          新对话
        </Button>
        <ChatList />
      </aside>
      <section className={styles.main} aria-label="对话">
        <ChatHeader scope={scope} />
        <ChatThread scopeLabel={scopeLabel} />
        <div className={styles.dock}>
          <TurnStatus />
          <SendQueue />
          <ChatInput scopeLabel={scopeLabel} books={names} />
        </div>
      </section>
    </div>
  );
}

const openFolder = (workspaceId: string) =>
  invoke('file:reveal', { workspaceId, path: '' }).catch(() =>
    toast('err', '打不开这个文件夹（可能被移走了）'),
  );

function ChatHeader({ scope }: { scope: ScopeRow | undefined }) {
  const title = useChat((chat) => activeChat(chat)?.title ?? '新对话');
  const activeId = useChat((chat) => chat.activeId);
  const runs = useAgentLive(({ running }) =>
    running.some(({ kind, id }) => kind === 'chat' && id === activeId),
  );
  const net = useAgentLive(({ nets }) => nets[activeId ?? '']);
  return (
    <header className={styles.head}>
      <div className={styles.titles}>
        <h2 title={title}>{title}</h2>
        {scope && (
          <p title={`云端助手的工作目录：${scope.path}`}>
            <IconFolder size={12} />
            {ellipsizePath(scope.path, 64)}
          </p>
        )}
      </div>
      {runs &&
        (net ? (
          <Badge tone="warn" title="助手服务出了问题，正在自动重试">
            重新连接中 {net.attempt}/{net.maxRetries}
          </Badge>
        ) : (
          <Badge tone="ok">正在执行</Badge>
        ))}
      {scope && (
        <IconButton
          label="打开文件夹"
          tip="在文件管理器中打开这个文件夹"
          onClick={() => openFolder(scope.id)}
        >
          <IconExternalLink size={15} />
        </IconButton>
      )}
    </header>
  );
}

const NOTHING: readonly never[] = [];

/** The to-do list of the running turn, else of the last answer, and what the turn has changed so far. */
function TurnStatus() {
  const activeId = useChat((chat) => chat.activeId) ?? '';
  const messages = useChat((chat) => chat.messages[activeId]);
  const todos = useAgentLive(({ lives }) => lives[activeId]?.todos);
  const changes = useAgentLive(({ lives }) => lives[activeId]?.changes ?? NOTHING);
  const running = useIsRunning(activeId);
  const answer = messages?.findLast(({ role }) => role === 'assistant');
  const kept = answer && parseMeta(answer).todos;
  return <AgentStatusPanel todos={todos ?? kept ?? NOTHING} changes={changes} running={running} />;
}

function SendQueue() {
  const { items, paused } = useChat(queueOf);
  const running = useIsRunning(useChat((chat) => chat.activeId));
  return (
    <AgentQueue
      items={items}
      paused={paused}
      running={running}
      onSteer={steerQueued}
      onRunNow={(id) => queueCall({ channel: 'local-agent:queue-run-now', id })}
      onEdit={queueEdit}
      onRemove={(id) => queueCall({ channel: 'local-agent:queue-remove', id })}
      onReorder={(ids) => queueCall({ channel: 'local-agent:queue-reorder', ids })}
      onResume={() => queueCall({ channel: 'local-agent:queue-resume' })}
      onClear={() => queueCall({ channel: 'local-agent:queue-clear' })}
    />
  );
}
