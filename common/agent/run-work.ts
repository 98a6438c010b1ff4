import { tail } from '../text';
import { type ChangeEntry, mergeChange, type TodoItem } from './changes';
import type { ChatMessageMeta } from './chats';
import type { AgentEvent, ToolInput } from './events';
import { advanceThink, endTool, keepReasoning, type LiveTool, newThink, thinkMs } from './live';

const STORED_REASONING = 20_000;

export type StoredWork = Pick<ChatMessageMeta, 'reasoning' | 'reasoningMs' | 'todos' | 'changes'>;

type ChangeEvent = Extract<AgentEvent, { type: 'change' }>;

/** Collects what a desktop task's turn did, for the assistant message that records it. */
export class RunWork {
  tools: readonly LiveTool[] = [];
  reasoning = '';
  think = newThink();
  todos: readonly TodoItem[] | null = null;
  changes: readonly ChangeEntry[] = [];

  constructor(
    readonly root: string,
    /** The path below the root that a tool's path names; null outside of it. */
    private readonly pathOf: (root: string, path: string) => string | null,
    private readonly targetOf: (input: ToolInput, root: string) => string,
  ) {}

  observe(event: AgentEvent, now = Date.now()): void {
    this.think = advanceThink(this.think, event.type, now);
    switch (event.type) {
      case 'reasoning':
        this.reasoning = keepReasoning(this.reasoning + event.delta);
        return;
      case 'todos':
        this.todos = event.todos;
        return;
      case 'change': {
        const inBook = this.changeInBook(event);
        if (inBook) this.changes = mergeChange(this.changes, { path: inBook.path, ...inBook.change });
        return;
      }
      case 'tool_start': {
        const { id, name, input } = event;
        this.tools = [...this.tools, { id, name, target: this.targetOf(input, this.root) }];
        return;
      }
      case 'tool_end':
        this.tools = endTool(this.tools, event.id, event.ok);
    }
  }

  /** A change with its paths below the root; null for a file outside of it. */
  changeInBook(event: ChangeEvent): ChangeEvent | null {
    const path = this.pathOf(this.root, event.path);
    if (path === null) return null;
    const from = event.change.from?.map((old) => this.pathOf(this.root, old) ?? old);
    return { ...event, path, change: { ...event.change, ...(from && { from }) } };
  }

  get changeCount(): number {
    return this.changes.length;
  }

  /** Ends the turn's clock. */
  work(now = Date.now()): StoredWork {
    this.think = advanceThink(this.think, 'done', now);
    const { reasoning, todos, changes } = this;
    const kept = reasoning.length > STORED_REASONING ? `…${tail(reasoning, STORED_REASONING)}` : reasoning;
    return {
      ...(reasoning && { reasoning: kept, reasoningMs: thinkMs(this.think, now) }),
      ...(todos && { todos }),
      ...(changes.length > 0 && { changes }),
    };
  }
}
