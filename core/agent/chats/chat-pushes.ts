import type { AgentChatEvent } from '../../../common/agent/events';
import { applyLive, type ChatLiveSnapshot, newLive } from '../../../common/agent/live';
import type { AgentChatEventPayload } from '../../../common/agent/pushes';

/** Tells the windows what chats do, and keeps what a window needs that missed it. */
export class ChatPushes {
  /** One counter for all chats: windows order pushes and snapshots by it. */
  private seq = 0;
  private readonly lives = new Map<string, ChatLiveSnapshot>();

  constructor(private readonly push: (payload: AgentChatEventPayload) => void) {}

  /** Begins the live view of a chat's turn. */
  begin(chatId: string): void {
    this.lives.set(chatId, { seq: this.seq, live: newLive(Date.now()) });
  }

  send(chatId: string, event: AgentChatEvent): void {
    this.seq++;
    const { seq } = this;
    const shown = this.lives.get(chatId);
    if (event.type === 'done') this.lives.delete(chatId);
    else if (shown) this.lives.set(chatId, { seq, live: applyLive(shown.live, event, Date.now()) });
    this.push({ chatId, seq, event });
  }

  drop(chatId: string): void {
    this.lives.delete(chatId);
  }

  clear(): void {
    this.lives.clear();
  }

  snapshots(): Record<string, ChatLiveSnapshot> {
    return Object.fromEntries(this.lives);
  }
}
