/** Stands before a result file's path. Said once: an answer in both places is paid for twice. */
export const JSON_INTO_FILE =
  '能写文件就不要在对话里贴 JSON（写不了文件才在对话里回答），只把上面那份 JSON **原样写入这个工作区的文件**：';

const FENCED = /```(?:json)?\s*([\s\S]*?)```/i;

/** Chinese quotation marks around keys and values: those within a text stay. */
const straighten = (json: string): string =>
  /^[{[\s]*[“”]/.test(json) ? json.replace(/([{[,:]\s*)[“”]|[“”](?=\s*[,:}\]])/g, '$1"') : json;

const CONTROLS: Readonly<Record<string, string>> = { '\n': '\\n', '\r': '\\r', '\t': '\\t' };

/**
 * Takes out what agents get wrong in long texts: line breaks and quotation marks left bare within a string, which goes
 * on after them, and a comma after the last value.
 */
function mend(json: string): string {
  let inString = false;
  return straighten(json).replace(
    /\\[\s\S]|[\n\r\t]|,(?=\s*[}\]])|"(?=\s*([\s\S]?))/g,
    (found: string, next = '') => {
      if (found === ',') return inString ? found : '';
      if (found !== '"') return inString ? (CONTROLS[found] ?? found) : found;
      const isBare = inString && !',:}]'.includes(next);
      inString = !inString || isBare;
      return isBare ? '\\"' : found;
    },
  );
}

/** The parser's own words are English, and count characters that nobody sees. */
const NOT_JSON = '不是合法 JSON';

/** Reads JSON that an agent wrote. */
export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    try {
      return JSON.parse(mend(text));
    } catch {
      throw new Error(NOT_JSON);
    }
  }
}

/** The JSON value in an agent's text: in a fenced block, as the whole text, or between its outer braces. */
export function extractAgentJson(raw: string): unknown {
  const text = raw.trim();
  const body = FENCED.exec(text)?.[1]?.trim() ?? text;
  try {
    return parseJson(body);
  } catch {
    const from = body.indexOf('{');
    const to = body.lastIndexOf('}');
    if (from < 0 || to <= from) throw new Error(NOT_JSON);
    return parseJson(body.slice(from, to + 1));
  }
}

/** Whether a result file still holds what was put there until the assistant writes it. */
export const isPending = (text: string | null): boolean => /"pending"\s*:\s*true/.test(text ?? '');
