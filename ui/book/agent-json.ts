/** Stands before a result file's path. Said once: an answer in both places is paid for twice. */
export const JSON_INTO_FILE =
  '能写文件就不要在对话里贴 JSON（写不了文件才在对话里回答），只把上面那份 JSON **原样写入这个工作区的文件**：';

const FENCED = /```(?:json)?\s*([\s\S]*?)```/i;

/** The JSON value in an agent's text: in a fenced block, as the whole text, or between its outer braces. */
export function extractAgentJson(raw: string): unknown {
  const text = raw.trim();
  const body = FENCED.exec(text)?.[1]?.trim() ?? text;
  try {
    return JSON.parse(body);
  } catch {
    const from = body.indexOf('{');
    const to = body.lastIndexOf('}');
    if (from < 0 || to <= from) throw new Error('不是合法 JSON');
    return JSON.parse(body.slice(from, to + 1));
  }
}

/** Whether a result file still holds what was put there until the assistant writes it. */
export const isPending = (text: string | null): boolean => /"pending"\s*:\s*true/.test(text ?? '');
