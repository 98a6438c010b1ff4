import { useLayoutEffect, useRef, useState } from 'react';
import type { AgentChatMessage, AgentChatRole } from '../../common/agent/chats';
import { head } from '../../common/text';
import styles from './MsgMinimap.module.css';

const PREVIEW = 64;
const WHO: Readonly<Record<AgentChatRole, string>> = { user: '你：', error: '出错：', assistant: '' };

/** A message in one short line. */
export function previewOf({ role, content }: Pick<AgentChatMessage, 'role' | 'content'>): string {
  // The beginning tells enough: a chapter need not be read whole.
  const text = head(content.trimStart(), 2_000).replace(/\s+/g, ' ').trim();
  return WHO[role] + (text.length > PREVIEW ? `${head(text, PREVIEW)}…` : text || '（空）');
}

interface MsgMinimapProps {
  messages: readonly AgentChatMessage[];
  onJump: (id: number) => void;
}

interface Pointed {
  readonly message: AgentChatMessage;
  /** Where its tick stands in the window. */
  readonly top: number;
  readonly left: number;
}

/** One tick for each message, from the first to the last. A very long chat's map scrolls. */
export function MsgMinimap({ messages, onJump }: MsgMinimapProps) {
  const [pointed, setPointed] = useState<Pointed | null>(null);
  const map = useRef<HTMLElement>(null);
  const listed = messages.filter(({ role }) => role in WHO);
  const count = listed.length;
  // biome-ignore lint/correctness/useExhaustiveDependencies: each further message moves the end.
  useLayoutEffect(() => {
    map.current?.scrollTo({ top: map.current.scrollHeight });
  }, [count]);
  if (count < 2) return null;
  const leave = () => setPointed(null);
  return (
    <>
      <nav ref={map} className={styles.map} aria-label="消息快速定位" onScroll={leave}>
        {listed.map((message, at) => {
          const point = ({ currentTarget }: { currentTarget: Element }) => {
            const { top, left } = currentTarget.getBoundingClientRect();
            setPointed({ message, top, left });
          };
          return (
            <button
              key={message.id}
              type="button"
              className={styles.tick}
              data-role={message.role}
              aria-label={`定位到第 ${at + 1} 条消息`}
              onPointerEnter={point}
              onPointerLeave={leave}
              onFocus={point}
              onBlur={leave}
              onClick={() => onJump(message.id)}
            />
          );
        })}
      </nav>
      {pointed && (
        <span
          role="tooltip"
          className={styles.preview}
          style={{ top: pointed.top, right: window.innerWidth - pointed.left }}
        >
          {previewOf(pointed.message)}
        </span>
      )}
    </>
  );
}
