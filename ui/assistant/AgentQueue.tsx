import { useState } from 'react';
import type { AgentQueueItem, QueuePause } from '../../common/agent/chats';
import { Button } from '../widgets/Button';
import { IconButton } from '../widgets/IconButton';
import { IconClose, IconEdit } from '../widgets/icons';
import styles from './AgentQueue.module.css';
import { moveItem, queuePausedText } from './live-texts';

interface AgentQueueProps {
  items: readonly AgentQueueItem[];
  paused: QueuePause | null;
  /** A turn of this chat runs. */
  running: boolean;
  onSteer: (item: AgentQueueItem) => void;
  onRunNow: (id: number) => void;
  onEdit: (item: AgentQueueItem) => void;
  onRemove: (id: number) => void;
  /** All ids in their new order. */
  onReorder: (ids: readonly number[]) => void;
  onResume: () => void;
  onClear: () => void;
}

/** The messages that wait for the running turn. */
export function AgentQueue({ items, paused, running, ...does }: AgentQueueProps) {
  const [dragged, setDragged] = useState<number | null>(null);
  const [over, setOver] = useState<number | null>(null);
  if (items.length === 0) return null;

  const endDrag = () => {
    setDragged(null);
    setOver(null);
  };
  const move = (from: number, to: number) => {
    if (from !== to && to in items) does.onReorder(moveItem(items, from, to).map(({ id }) => id));
  };
  return (
    <section className={styles.queue} aria-label="待发送消息">
      <div className={styles.head}>
        <b>待发送消息（{items.length}）</b>
        <button type="button" className={styles.link} onClick={does.onClear}>
          清空
        </button>
      </div>
      {paused && (
        <div className={styles.paused} role="status">
          <span>{queuePausedText(paused)}</span>
          <Button size="sm" variant="primary" title="继续按顺序自动发送队列中的内容" onClick={does.onResume}>
            继续
          </Button>
        </div>
      )}
      <ol className={styles.items}>
        {items.map((item, at) => (
          <li
            key={item.id}
            draggable
            className={styles.item}
            data-dragged={at === dragged || undefined}
            data-over={(at === over && at !== dragged) || undefined}
            onDragStart={(event) => {
              event.dataTransfer.effectAllowed = 'move';
              setDragged(at);
            }}
            onDragOver={(event) => {
              if (dragged === null) return;
              event.preventDefault();
              setOver(at);
            }}
            onDragLeave={() => setOver((now) => (now === at ? null : now))}
            onDrop={(event) => {
              if (dragged === null) return;
              event.preventDefault();
              move(dragged, at);
              endDrag();
            }}
            onDragEnd={endDrag}
          >
            <button
              type="button"
              className={styles.grip}
              title="拖拽排序"
              aria-label={`排序：第 ${at + 1} 条，按上下方向键移动`}
              onKeyDown={(event) => {
                const step = { ArrowUp: -1, ArrowDown: 1 }[event.key];
                if (!step) return;
                event.preventDefault();
                move(at, at + step);
              }}
            >
              ⋮⋮
            </button>
            <span className={styles.text} title={item.text}>
              {item.text}
            </span>
            {running && (
              <Button
                size="sm"
                variant="ghost"
                title="插话：不打断当前响应，跑完手头这步就送达（这一轮就能看到）"
                onClick={() => does.onSteer(item)}
              >
                插话
              </Button>
            )}
            <Button
              size="sm"
              variant="ghost"
              title="中断当前响应，马上发这一条"
              onClick={() => does.onRunNow(item.id)}
            >
              立即
            </Button>
            <IconButton size="sm" label="编辑" tip="退回输入框编辑" onClick={() => does.onEdit(item)}>
              <IconEdit size={13} />
            </IconButton>
            <IconButton size="sm" label="移除待发送消息" onClick={() => does.onRemove(item.id)}>
              <IconClose size={13} />
            </IconButton>
          </li>
        ))}
      </ol>
    </section>
  );
}
