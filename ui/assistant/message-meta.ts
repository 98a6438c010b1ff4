import type { AgentChatMessage, ChatMessageMeta } from '../../common/agent/chats';

const parsed = new WeakMap<AgentChatMessage, ChatMessageMeta>();

function parse({ meta_json }: AgentChatMessage): ChatMessageMeta {
  try {
    return JSON.parse(meta_json || '{}') ?? {};
  } catch {
    return {};
  }
}

/** What the core noted about a message; nothing when the note can't be read. */
export function parseMeta(message: AgentChatMessage): ChatMessageMeta {
  const known = parsed.get(message) ?? parse(message);
  parsed.set(message, known);
  return known;
}
