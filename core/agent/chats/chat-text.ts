import { type Stats, statSync } from 'node:fs';
import { basename } from 'node:path';
import { type AgentChatMessage, answerOf, type ChatAttachment } from '../../../common/agent/chats';
import { CodedError } from '../../../common/errors';
import { head } from '../../../common/text';

const MIB = 1024 * 1024;
const ATTACH_MAX_BYTES = 200 * MIB;
const ATTACH_MAX_COUNT = 20;

/** The files that go with a message, or the reason why one can't. */
export function checkAttachments(paths: unknown): ChatAttachment[] {
  const refuse = (message: string) => new CodedError('INVALID_ARGUMENT', message);
  if (paths === undefined || paths === null) return [];
  const isPath = (path: unknown): path is string => typeof path === 'string' && path.trim() !== '';
  if (!Array.isArray(paths) || paths.length > ATTACH_MAX_COUNT || !paths.every(isPath)) {
    throw refuse('附件参数不合法');
  }
  return paths.map((path) => {
    const name = basename(path);
    const found = examine(path);
    if (!found) throw refuse(`附件不存在或读不了：${name}`);
    if (!found.isFile()) throw refuse(`附件不是普通文件：${name}`);
    if (found.size > ATTACH_MAX_BYTES) {
      throw refuse(`附件太大（约 ${Math.round(found.size / MIB)}MB，上限 200MB）：${name}`);
    }
    return { path, name, size: found.size };
  });
}

function examine(path: string): Stats | null {
  try {
    return statSync(path);
  } catch {
    return null;
  }
}

const TRANSCRIPT_MESSAGES = 40;
const TRANSCRIPT_LINE = 1_500;
const CHAT_CONTEXT_CHARS = 8_000;
const GAP = '\n\n';

/** The end of a conversation for a model that did not take part in it; empty when there was none. */
export function transcript(
  messages: readonly Pick<AgentChatMessage, 'role' | 'content' | 'meta_json'>[],
): string {
  const lines: string[] = [];
  let length = 0;
  for (const message of messages.slice(-TRANSCRIPT_MESSAGES).reverse()) {
    const { role } = message;
    if (role === 'error') continue;
    const isLong = message.content.length > TRANSCRIPT_LINE;
    const content = isLong ? answerOf(message) : message.content;
    const cut = content.length > TRANSCRIPT_LINE ? `${head(content, TRANSCRIPT_LINE)}…` : content;
    const line = `${role === 'user' ? '用户' : '助手'}：${cut}`;
    length += line.length + (lines.length > 0 ? GAP.length : 0);
    if (length > CHAT_CONTEXT_CHARS) break;
    lines.unshift(line);
  }
  return lines.join(GAP);
}

/** A message with what was said before it, for a model that is new to the chat. */
export function withTranscript(text: string, before: string): string {
  if (before === '') return text;
  const intro = '（以下是本段对话此前的记录，换用了新模型，请据此延续上下文）';
  return [intro, before, '', '---', '用户的新消息：', text].join('\n');
}

/** The title that a chat takes from its first message. */
export const titleOf = (text: string): string =>
  head(text.replace(/^\s*#+ (?:任务：)?|\*\*/g, '').replace(/\s+/g, ' '), 40);

/** What a turn is called when it has ended: the chat's own title may tell of an earlier one. */
export const turnTitleOf = (text: string): string => titleOf(text.trim().split('\n', 1)[0]!);
