import { useState } from 'react';
import type { AgentChatMessage, AgentChatRole } from '../../common/agent/chats';
import styles from './MsgMinimap.module.css';

const PREVIEW = 64;
const WHO: Readonly<Record<AgentChatRole, string>> = { user: '你：', error: '出错：', assistant: '' };

/** A message in one short line. */
export function previewOf({ role, content }: Pick<AgentChatMessage, 'role' | 'content'>): string {
  // The beginning tells enough: a chapter need not be read whole.
  const text = content.trimStart().slice(0, 2_000).replace(/\s+/g, ' ').trim();
  return WHO[role] + (text.length > PREVIEW ? `${text.slice(0, PREVIEW)}…` : text || '（空）');
}

interface MsgMinimapProps {
  messages: readonly AgentChatMessage[];
  onJump: (id: number) => void;
}

/** One tick for each message, from the first to the last. */
export function MsgMinimap({ messages, onJump }: MsgMinimapProps) {
  const [current, setCurrent] = useState<number | null>(null);
  const listed = messages.filter(({ role }) => role in WHO);
  if (listed.length < 2) return null;
  return (
    <nav className={styles.map} aria-label="消息快速定位">
      {listed.map((message, at) => (
        <button
          key={message.id}
          type="button"
          className={styles.tick}
          data-role={message.role}
          aria-label={`定位到第 ${at + 1} 条消息`}
          onPointerEnter={() => setCurrent(message.id)}
          onPointerLeave={() => setCurrent(null)}
          onFocus={() => setCurrent(message.id)}
          onBlur={() => setCurrent(null)}
          onClick={() => onJump(message.id)}
        >
          {message.id === current && (
            <span role="tooltip" className={styles.preview}>
              {previewOf(message)}
            </span>
          )}
        </button>
      ))}
    </nav>
  );
}
