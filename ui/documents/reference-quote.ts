import type { LineRange } from './text-editor';

/** What an annotation points at. */
export type ReferenceTarget =
  | { readonly kind: 'folder'; readonly path: string }
  | { readonly kind: 'file'; readonly path: string }
  | ({ readonly kind: 'lines'; readonly path: string; readonly texts: readonly string[] } & LineRange);

/** The short quote that names a target inside a comment. */
export function referenceQuote(target: ReferenceTarget): string {
  const { kind, path } = target;
  if (kind === 'folder') return `> 📂 引用目录: \`${path}/\`\n`;
  if (kind === 'file') return `> 📄 引用文件: \`${path}\`\n`;
  const { start, end, texts } = target;
  const range = start === end ? start : `${start}-${end}`;
  const lines = texts.map((text, at) => `> ${start + at}: ${text}\n`);
  return `> 📌 引用代码段: \`${path}\` (第 ${range} 行):\n${lines.join('')}`;
}

/** Adds a quote to a comment, a blank line apart from what stands there. */
export const withQuote = (comment: string, quote: string): string =>
  comment === '' ? quote : `${comment.trimEnd()}\n\n${quote}`;

/** A range picked with two presses: the first starts it, the second completes it. */
export interface PickedLines extends LineRange {
  readonly open: boolean;
}

export function pickLine(picked: PickedLines | null, line: number): PickedLines {
  if (!picked?.open) return { start: line, end: line, open: true };
  return { start: Math.min(picked.start, line), end: Math.max(picked.start, line), open: false };
}
