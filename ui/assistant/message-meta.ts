import { type AgentChatMessage, type ChatMessageMeta, readMessageMeta } from '../../common/agent/chats';

const parsed = new WeakMap<AgentChatMessage, ChatMessageMeta>();

/** A message's note, read once. */
export function parseMeta(message: AgentChatMessage): ChatMessageMeta {
  const known = parsed.get(message) ?? readMessageMeta(message);
  parsed.set(message, known);
  return known;
}
