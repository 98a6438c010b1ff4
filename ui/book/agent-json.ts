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
