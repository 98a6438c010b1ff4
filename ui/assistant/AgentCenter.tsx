import { useEffect, useState } from 'react';
import { useWriteWorkspace } from '../book/book-state';
import { useApp } from '../state/app-store';
import { useUnsaved } from '../state/use-unsaved';
import { Button } from '../widgets/Button';
import { useInlineConfirmAt } from '../widgets/InlineConfirm';
import { IconRefresh } from '../widgets/icons';
import { Tabs } from '../widgets/Tabs';
import styles from './AgentCenter.module.css';
import { LocalAgentChatPanel } from './LocalAgentChatPanel';
import { BLANK, PromptTemplates } from './PromptTemplates';
import { DEFAULT_TEMPLATES } from './prompt-defaults';
import { ALL_TASKS, TaskStream } from './TaskStream';
import { useCenterLists } from './use-center-lists';

type CenterTab = 'local' | 'tasks' | 'prompts';

/** Everything about the assistant: its chat, the tasks it was given, and how they are worded. */
export default function AgentCenter() {
  const [tab, setTab] = useState<CenterTab>('local');
  const { workspaceId } = useWriteWorkspace();
  const { tasks, templates, failed, loading, reload } = useCenterLists(workspaceId, tab === 'tasks');
  const [view, setView] = useState(ALL_TASKS);
  const confirm = useInlineConfirmAt();
  const [fields, setFields] = useUnsaved(null, 'prompt-template', BLANK);

  // A prompt or a chat was handed over: both are found in the chat.
  const requested = useApp((app) => app.agentLocalRequested);
  useEffect(() => {
    if (requested) setTab('local');
  }, [requested]);

  const shownTemplates = templates.length > 0 ? templates : DEFAULT_TEMPLATES;
  return (
    <div className={styles.center}>
      <h1 className="sr-only">云端助手</h1>
      <header className={styles.bar}>
        <Tabs<CenterTab>
          label="云端助手"
          value={tab}
          onChange={setTab}
          tabs={[
            { value: 'local', label: '💬 云端助手' },
            { value: 'tasks', label: `📋 任务执行流 ${tasks.length}` },
            { value: 'prompts', label: `✨ 提示词模板库 ${shownTemplates.length}` },
          ]}
        />
        <span className={styles.note}>云端助手 · 对话记录只保存在本机</span>
        <Button size="sm" icon={<IconRefresh size={14} />} busy={loading} onClick={reload}>
          {loading ? '刷新中…' : '刷新状态'}
        </Button>
      </header>
      {tab === 'local' && <LocalAgentChatPanel />}
      {tab === 'tasks' && (
        <TaskStream
          tasks={tasks}
          failed={failed}
          loading={loading}
          view={view}
          onView={setView}
          confirm={confirm}
          reload={reload}
        />
      )}
      {tab === 'prompts' && (
        <PromptTemplates
          templates={shownTemplates}
          fields={fields}
          onFields={setFields}
          confirm={confirm}
          reload={reload}
        />
      )}
    </div>
  );
}
