/** What somebody saw in the lines that an annotation is for: the file may have changed, or change meanwhile. */

import { BACKGROUND, type Invoke } from '../state/request';
import { readStored, writeStored } from '../state/storage';
import type { LineRange, SeenLines } from './text-editor';

const KEY = 'nimbra.annotatedLines';

export const LINES_MOVED = '正文已经发生变化。请回到文档窗口重新选中要批注的行，当前意见会保留。';

/** Tells the window in which the comment is written. */
export const keepSeen = (fileId: string, { start, end, text }: SeenLines): void =>
  writeStored(KEY, JSON.stringify({ fileId, start, end, text }));

/** What the lines of a file read where they were selected; null when nobody has said so. */
export function seenText(fileId: string, lines: LineRange | null): string | null {
  const seen = JSON.parse(readStored(KEY) ?? 'null') as (SeenLines & { readonly fileId: string }) | null;
  const isMeant = seen?.fileId === fileId && seen.start === lines?.start && seen.end === lines.end;
  return isMeant ? seen.text : null;
}

/** What the file holds there now; null when it cannot be told, or only in parts. */
export async function textNow(
  invoke: Invoke,
  nodeId: string,
  lines: LineRange | null,
): Promise<string | null> {
  if (!lines) return null;
  const wanted = { nodeId, fromLine: lines.start, toLine: lines.end };
  const page = await invoke('node:text', wanted, BACKGROUND).catch(() => null);
  return page && !page.truncated ? page.lines.map(({ text }) => text).join('\n') : null;
}

/** An empty line at the end of a file is there for the editor only. */
export const haveMoved = (before: string | null, now: string | null): boolean =>
  before !== null && now !== null && before.trimEnd() !== now.trimEnd();
