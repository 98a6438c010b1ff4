import type { ReactNode } from 'react';
import type { ChatMessageMeta } from '../../common/agent/chats';
import type { LiveSteer, LiveTool } from '../../common/agent/live';
import { assistantDisplayText } from '../state/wording';
import { IconCheck, IconClose } from '../widgets/icons';
import { MarkdownView } from '../widgets/MarkdownView';
import { Spinner } from '../widgets/Spinner';
import styles from './MessageBlocks.module.css';
import { onMdClick } from './markdown-links';
import { StreamedMarkdown } from './StreamedMarkdown';

interface AgentMessageBlockProps {
  role: 'user' | 'assistant';
  content: string;
  meta: ChatMessageMeta;
  before?: ReactNode;
  after?: ReactNode;
}

/** One stored message of the chat. */
export function AgentMessageBlock({ role, content, meta, before, after }: AgentMessageBlockProps) {
  return (
    <div className={styles[role]}>
      {before}
      {role === 'assistant' ? (
        // biome-ignore lint/a11y: the links inside take the keyboard; their clicks are handled here.
        <div onClick={onMdClick}>
          <MarkdownView source={content} />
        </div>
      ) : (
        <div className={styles.said}>
          {meta.steered && '📌 '}
          {content}
        </div>
      )}
      {meta.tools && meta.tools.length > 0 && <ToolRows tools={meta.tools} />}
      <MetaLine meta={meta} />
      {after}
    </div>
  );
}

const toolState = (ok: boolean | undefined) => (ok === undefined ? 'running' : ok ? 'done' : 'failed');

const TOOL_MARK = {
  running: <span>…</span>,
  done: <IconCheck size={12} />,
  failed: <IconClose size={12} />,
};

const ToolRows = ({ tools }: { tools: readonly LiveTool[] }) => (
  <div className={styles.steps}>
    <ul className={styles.tools} aria-label="工具">
      {tools.map(({ id, name, target, ok }) => (
        <li key={id} data-state={toolState(ok)} title={target ? `${name} · ${target}` : name}>
          <span className={styles.mark}>{TOOL_MARK[toolState(ok)]}</span>
          <b>{name}</b>
          {target && <span className={styles.target}>{target}</span>}
        </li>
      ))}
    </ul>
  </div>
);

function MetaLine({ meta: { model, usage, changedFiles = [], changes } }: { meta: ChatMessageMeta }) {
  if (!usage && changedFiles.length === 0) return null;
  const listed = new Set(changes?.flatMap(({ path, from = [] }) => [path, ...from]));
  // What commands have changed: the list of changes knows only what tools wrote.
  const others = changedFiles.filter((path) => !listed.has(path));
  const parts = [
    model && assistantDisplayText(model),
    usage && `输入 ${usage.inputTokens} / 输出 ${usage.outputTokens} tokens`,
    others.length > 0 && `改动：${others.join('、')}`,
  ].filter(Boolean);
  return parts.length > 0 && <p className={styles.meta}>{parts.join(' · ')}</p>;
}

const SteerLines = ({ steers }: { steers: readonly LiveSteer[] }) =>
  steers.map(({ id, text, delivered }) => (
    <div key={id} className={styles.steer} data-delivered={delivered}>
      📌 {text}
      <small>{delivered ? '已送达' : '待送达…'}</small>
    </div>
  ));

interface AgentLiveBlockProps {
  text: string;
  tools: readonly LiveTool[];
  steers?: readonly LiveSteer[];
  /** What the assistant does now; absent while other words stand for it. */
  progress?: string;
  before?: ReactNode;
}

/** The turn that runs. */
export const AgentLiveBlock = ({ text, tools, steers = [], progress, before }: AgentLiveBlockProps) => (
  <div className={styles.assistant} aria-busy="true">
    {before}
    <SteerLines steers={steers} />
    {text && <StreamedMarkdown text={text} />}
    {tools.length > 0 && <ToolRows tools={tools} />}
    {progress && (
      <p className={styles.progress} role="status">
        <Spinner size={13} />
        {progress}
      </p>
    )}
  </div>
);
