import { HostError } from './errors';
import { nameOf } from './paths';

/** "mixed" files get LF for new lines; every line that stays keeps its own end. */
export type LineEnding = 'lf' | 'crlf' | 'mixed';

export type TextEncoding = 'utf-8' | 'utf-16le' | 'utf-16be' | 'gb18030' | 'big5' | 'shift_jis' | 'euc-kr';

export interface Line {
  readonly text: string;
  /** CR LF, CR, LF, or empty for what follows the last line break. */
  readonly end: string;
}

export interface LineEdit {
  /** 1-based. */
  readonly startLine: number;
  /** Inclusive; `startLine` - 1 inserts before `startLine`. */
  readonly endLine: number;
  /** Missing means a deletion. */
  readonly replacement?: string | null;
}

interface DiffResult {
  readonly diff: string;
  readonly added: number;
  readonly removed: number;
}

/** Only these files are decoded for the catalogue, edited across devices or given proposals. */
const TEXT_EXTS: readonly string[] = [
  'txt',
  'md',
  'markdown',
  'log',
  'json',
  'xml',
  'yaml',
  'yml',
  'csv',
  'ini',
  'conf',
];

export const isTextExt = (ext: string): boolean => TEXT_EXTS.includes(ext.toLowerCase());

/** The lower-case extension of the last segment, empty without a dot. */
export function extOfPath(path: string): string {
  const name = nameOf(path);
  const dot = name.lastIndexOf('.');
  return dot < 0 ? '' : name.slice(dot + 1).toLowerCase();
}

/** The first units of a text; a character is never cut in half. */
export function head(text: string, length: number): string {
  const cut = text.slice(0, Math.max(0, length));
  return cut.length < text.length && /[\uD800-\uDBFF]$/.test(cut) ? cut.slice(0, -1) : cut;
}

/** The last characters of a text; half a character at the cut is left out. */
export const tail = (text: string, length: number): string =>
  text.slice(-length).replace(/^[\uDC00-\uDFFF]/, '');

/** A number of at least two digits. */
export const pad2 = (number: number): string => String(Math.max(0, Math.trunc(number))).padStart(2, '0');

/** What was typed with full-width digits or letters, as plain ones. */
export const halfWidth = (text: string): string => text.trim().normalize('NFKC');

export const toLf = (text: string): string => (text.includes('\r') ? text.replace(/\r\n?/g, '\n') : text);

export const terminatorOf = (ending: LineEnding): string => (ending === 'crlf' ? '\r\n' : '\n');

/** Stamps one line ending on a text; a lone CR is no line break here and stays. */
export function applyLineEnding(text: string, ending: LineEnding): string {
  const lf = text.replaceAll('\r\n', '\n');
  return ending === 'crlf' ? lf.replaceAll('\n', '\r\n') : lf;
}

export const splitLines = (text: string): string[] => toLf(text).split('\n');

/** The lines of a text as they are counted everywhere: a final line break opens no further line. */
export function linesOf(text: string): string[] {
  const lines = splitLines(text);
  return lines.at(-1) === '' ? lines.slice(0, -1) : lines;
}

/** The text of counted lines. They leave out the last line break, but an empty last line had one of its own. */
export const textOfLines = (lines: readonly string[]): string =>
  lines.join('\n') + (lines.at(-1) === '' ? '\n' : '');

/** How many line breaks of each kind a text holds. */
export function countBreaks(text: string): {
  readonly crlf: number;
  readonly lf: number;
  readonly cr: number;
} {
  let crlf = 0;
  let cr = 0;
  for (let at = text.indexOf('\r'); at >= 0; at = text.indexOf('\r', at + 1)) {
    if (text[at + 1] === '\n') crlf++;
    else cr++;
  }
  let lf = -crlf;
  for (let at = text.indexOf('\n'); at >= 0; at = text.indexOf('\n', at + 1)) lf++;
  return { crlf, lf, cr };
}

/** Lines as the catalogue and text pages count them: a final line break opens no further line. */
export function countLines(text: string): number {
  if (text === '') return 0;
  const { crlf, lf, cr } = countBreaks(text);
  return crlf + lf + cr + (text.endsWith('\n') || text.endsWith('\r') ? 0 : 1);
}

export function splitKeepEol(text: string): Line[] {
  const lines: Line[] = [];
  let from = 0;
  for (const found of text.matchAll(/\r\n?|\n/g)) {
    lines.push({ text: text.slice(from, found.index), end: found[0] });
    from = found.index + found[0].length;
  }
  lines.push({ text: text.slice(from), end: '' });
  return lines;
}

export const joinLines = (lines: readonly Line[]): string =>
  lines.map((line) => line.text + line.end).join('');

/** Replaces ranges of lines; every range names the lines as they were before the first edit. */
export function applyEdits(currentText: string, edits: readonly LineEdit[], lineEnding: LineEnding): string {
  const lines = splitKeepEol(currentText);
  const count = lines.length > 1 && lines.at(-1)!.text === '' ? lines.length - 1 : lines.length;
  const end = terminatorOf(lineEnding);
  // From the bottom up, so that no edit moves the lines that another one names.
  for (const { startLine, endLine, replacement } of edits.toSorted((a, b) => b.startLine - a.startLine)) {
    const inside = startLine >= 1 && startLine <= count + 1 && endLine >= startLine - 1 && endLine <= count;
    if (!inside) {
      throw new HostError('INVALID_ARGUMENT', `行区间越界（文件共 ${count} 行）：${startLine}-${endLine}`);
    }
    const added = splitReplacement(replacement ?? '').map((text) => ({ text, end }));
    const removed = lines.slice(startLine - 1, endLine);
    const before = lines[startLine - 2];
    const opensLastLine = removed.length === 0 && before?.end === '';
    if (added.length > 0 && (opensLastLine || removed.at(-1)?.end === '')) {
      if (opensLastLine) lines[startLine - 2] = { text: before.text, end };
      added[added.length - 1] = { text: added.at(-1)!.text, end: '' };
    }
    lines.splice(startLine - 1, removed.length, ...added);
  }
  return joinLines(lines);
}

function splitReplacement(replacement: string): string[] {
  if (replacement === '') return [];
  const lines = splitLines(replacement);
  return lines.length > 1 && lines.at(-1) === '' ? lines.slice(0, -1) : lines;
}

/** Above this number of line pairs a change is shown as a plain replacement; the table takes 4 bytes for each. */
const MAX_DIFF_PAIRS = 4_000_000;
const DIFF_CONTEXT = 3;

/**
 * One hunk from the first to the last changed line. The same two texts always give the same bytes: an approval is
 * signed over them.
 */
export function unifiedDiff(oldText: string, newText: string, oldName = 'a', newName = 'b'): DiffResult {
  const before = splitLines(oldText);
  const after = splitLines(newText);
  const shorter = Math.min(before.length, after.length);
  let head = 0;
  while (head < shorter && before[head] === after[head]) head++;
  let tail = 0;
  while (tail < shorter - head && before.at(-1 - tail) === after.at(-1 - tail)) tail++;

  const middle = diffLines(before.slice(head, before.length - tail), after.slice(head, after.length - tail));
  const added = middle.filter((line) => line.startsWith('+')).length;
  const removed = middle.filter((line) => line.startsWith('-')).length;
  if (added === 0 && removed === 0) return { diff: '', added, removed };

  const context = (lines: string[]) => lines.map((line) => ` ${line}`);
  const body = [
    ...context(before.slice(Math.max(0, head - DIFF_CONTEXT), head)),
    ...middle,
    ...context(before.slice(before.length - tail, before.length - tail + DIFF_CONTEXT)),
  ];
  const start = Math.max(1, head - DIFF_CONTEXT + 1);
  const hunk = `@@ -${start},${body.length - added} +${start},${body.length - removed} @@`;
  return { diff: [`--- ${oldName}`, `+++ ${newName}`, hunk, ...body, ''].join('\n'), added, removed };
}

/** The lines of both texts in one list, each behind " ", "-" or "+", with as many in common as there can be. */
function diffLines(before: readonly string[], after: readonly string[]): string[] {
  const rows = before.length;
  const columns = after.length;
  if (rows * columns > MAX_DIFF_PAIRS) {
    return [...before.map((line) => `-${line}`), ...after.map((line) => `+${line}`)];
  }
  const width = columns + 1;
  // common[i * width + j]: how many lines the rest of both texts from i and j on have in common.
  const common = new Uint32Array((rows + 1) * width);
  for (let i = rows - 1; i >= 0; i--) {
    for (let j = columns - 1; j >= 0; j--) {
      const at = i * width + j;
      common[at] =
        before[i] === after[j] ? common[at + width + 1]! + 1 : Math.max(common[at + width]!, common[at + 1]!);
    }
  }
  const out: string[] = [];
  let i = 0;
  let j = 0;
  while (i < rows && j < columns) {
    const at = i * width + j;
    if (before[i] === after[j]) {
      out.push(` ${before[i]}`);
      i++;
      j++;
    } else if (common[at + width]! >= common[at + 1]!) {
      out.push(`-${before[i++]}`);
    } else {
      out.push(`+${after[j++]}`);
    }
  }
  return [...out, ...before.slice(i).map((line) => `-${line}`), ...after.slice(j).map((line) => `+${line}`)];
}

/** 32 bits that tell one text from another. */
export function textFingerprint(text: string): number {
  let hash = 5381;
  for (let at = 0; at < text.length; at += 1) {
    hash = (Math.imul(hash, 33) ^ text.charCodeAt(at)) >>> 0;
  }
  return hash;
}
