import { isUtf8 } from 'node:buffer';
import iconv from 'iconv-lite';
import { HostError } from '../../common/errors';
import {
  joinLines,
  type Line,
  type LineEnding,
  splitKeepEol,
  type TextEncoding,
  terminatorOf,
  toLf,
} from '../../common/text';
import { commonLines } from './common-lines';

export interface DecodedText {
  readonly text: string;
  readonly encoding: TextEncoding;
  readonly hasBom: boolean;
  readonly lineEnding: LineEnding;
}

/** Legacy encodings in order of preference among equally plausible readings. */
const MULTIBYTE_CANDIDATES = ['gb18030', 'big5', 'shift_jis', 'euc-kr'] as const;
type Candidate = (typeof MULTIBYTE_CANDIDATES)[number];

const BOMS: Partial<Record<TextEncoding, readonly number[]>> = {
  'utf-8': [0xef, 0xbb, 0xbf],
  'utf-16le': [0xff, 0xfe],
  'utf-16be': [0xfe, 0xff],
};

/** The line ending of new files and of texts without any line break. */
export const platformLineEnding = (): LineEnding => (process.platform === 'win32' ? 'crlf' : 'lf');

export function detectLineEnding(text: string): LineEnding {
  if (!text.includes('\r')) return text.includes('\n') ? 'lf' : platformLineEnding();
  let crlf = 0;
  let lf = 0;
  let cr = 0;
  for (const { end } of splitKeepEol(text)) {
    if (end === '\r\n') crlf++;
    else if (end === '\n') lf++;
    else if (end === '\r') cr++;
  }
  const most = (crlf + lf + cr) * 0.9;
  return crlf >= most ? 'crlf' : lf >= most ? 'lf' : 'mixed';
}

const unsupported = (message: string) => new HostError('ENCODING_UNSUPPORTED', message);

// A further mark inside the text is a character of the text and must survive.
const decodeAs = (bytes: Buffer, encoding: TextEncoding) =>
  iconv.decode(bytes, encoding, { stripBOM: false });

/** The text, or null when writing it back would not give the same bytes. */
function decodeExactly(bytes: Buffer, encoding: TextEncoding): string | null {
  const text = decodeAs(bytes, encoding);
  return iconv.encode(text, encoding).equals(bytes) ? text : null;
}

/** Reads a file as text without ever guessing at a loss: what would not come back byte for byte is refused. */
export function decodeText(content: Uint8Array): DecodedText {
  const bytes = Buffer.from(content.buffer, content.byteOffset, content.byteLength);
  for (const encoding of ['utf-8', 'utf-16le', 'utf-16be'] as const) {
    const bom = BOMS[encoding]!;
    if (!bom.every((byte, at) => bytes[at] === byte)) continue;
    const rest = bytes.subarray(bom.length);
    if (encoding === 'utf-8') {
      if (!isUtf8(rest)) throw unsupported('文件带 UTF-8 BOM 但内容不是合法 UTF-8');
      return decoded(rest.toString('utf8'), encoding, true);
    }
    const text = decodeExactly(rest, encoding);
    if (text === null) throw unsupported(`文件无法按 ${encoding} 无损解码`);
    return decoded(text, encoding, true);
  }
  if (isUtf8(bytes)) return decoded(bytes.toString('utf8'), 'utf-8', false);
  if (!looksLikeText(bytes)) throw unsupported('这是二进制文件，不能按文本读写');
  const best = bestReading(bytes);
  if (!best) {
    throw unsupported('无法识别文件编码（非 UTF-8 / GB18030 / BIG5 / Shift_JIS / EUC-KR），已拒绝按文本处理');
  }
  return decoded(best.text, best.encoding, false);
}

const decoded = (text: string, encoding: TextEncoding, hasBom: boolean): DecodedText => ({
  text,
  encoding,
  hasBom,
  lineEnding: detectLineEnding(text),
});

/** Control bytes that texts do hold: backspace, tab, LF, form feed, CR and escape. */
const TEXT_CONTROLS = [8, 9, 10, 12, 13, 27];

function looksLikeText(bytes: Uint8Array): boolean {
  if (bytes.includes(0)) return false;
  let controls = 0;
  for (const byte of bytes) if (byte < 32 && !TEXT_CONTROLS.includes(byte)) controls++;
  return controls <= bytes.length * 0.05;
}

interface Reading {
  readonly encoding: Candidate;
  readonly text: string;
  readonly oddity: number;
}

function bestReading(bytes: Buffer): Reading | null {
  const readings = MULTIBYTE_CANDIDATES.flatMap((encoding): Reading[] => {
    const text = decodeExactly(bytes, encoding);
    if (text === null || text.includes('\ufffd')) return [];
    return [{ encoding, text, oddity: weirdness(text, encoding) }];
  });
  const japanese = readings.find(({ encoding }) => encoding === 'shift_jis');
  if (japanese?.oddity === 0 && kanaRatio(japanese.text) >= 0.1) return japanese;
  const korean = readings.find(({ encoding }) => encoding === 'euc-kr');
  if (korean && isKoreanProse(korean.text)) return korean;
  return readings.reduce<Reading | null>(
    (best, next) => (best && best.oddity <= next.oddity ? best : next),
    null,
  );
}

const KANA = '\u3040-\u30ff';
const BOPOMOFO = '\u3100-\u312f';
/** Half-width katakana, Greek and Cyrillic, box drawing, private use. */
const ALWAYS_ODD = '\uff61-\uff9f\u0370-\u04ff\u2500-\u257f\ue000-\uf8ff';
const ODD_CHARS: Record<Candidate, RegExp> = {
  gb18030: new RegExp(`[${ALWAYS_ODD}${KANA}]`, 'g'),
  big5: new RegExp(`[${ALWAYS_ODD}${KANA}]`, 'g'),
  shift_jis: new RegExp(`[${ALWAYS_ODD}${BOPOMOFO}]`, 'g'),
  'euc-kr': new RegExp(`[${ALWAYS_ODD}${KANA}${BOPOMOFO}]`, 'g'),
};

/** How many characters are rare in Chinese prose and typical of a wrong guess. */
const weirdness = (text: string, encoding: Candidate): number => text.match(ODD_CHARS[encoding])?.length ?? 0;

function kanaRatio(text: string): number {
  const beyondAscii = text.match(/[^\0-\x7f]/g)?.length ?? 0;
  const kana = text.match(/[\u3040-\u30ff]/g)?.length ?? 0;
  return beyondAscii === 0 ? 0 : kana / beyondAscii;
}

/**
 * Korean bytes also read as rare Chinese characters, none of them odd. But Chinese prose read as Korean is half Chinese
 * characters still, and never has fifty different syllables with hardly one between them.
 */
function isKoreanProse(text: string): boolean {
  const syllables = text.match(/[\uac00-\ud7a3]/g) ?? [];
  const chinese = text.match(/[\u4e00-\u9fff\uf900-\ufaff]/g)?.length ?? 0;
  return chinese < syllables.length * 0.1 && new Set(syllables).size >= 50;
}

export function encodeText(text: string, encoding: TextEncoding, hasBom: boolean): Buffer {
  const bytes = encoding === 'utf-8' ? Buffer.from(text, 'utf8') : iconv.encode(text, encoding);
  if (encoding !== 'utf-8' && decodeAs(bytes, encoding) !== text) {
    throw new HostError(
      'ENCODING_UNREPRESENTABLE',
      `新内容里有 ${encoding.toUpperCase()} 无法表示的字符；可选择“另存为 UTF-8”`,
    );
  }
  const bom = hasBom ? BOMS[encoding] : undefined;
  return bom ? Buffer.concat([Buffer.from(bom), bytes]) : bytes;
}

/**
 * The text to write when an editor or another device sends the whole new text with LF breaks: every line that was
 * not changed keeps its own line break, new ones take `lineEnding`.
 */
export function mergeIntoOriginal(currentText: string, newText: string, lineEnding: LineEnding): string {
  const old = splitKeepEol(currentText);
  let text = toLf(newText);
  // Editors drop the final line break; the file must not lose it.
  if (text !== '' && !text.endsWith('\n') && currentText.endsWith('\n')) text += '\n';
  const end = terminatorOf(lineEnding);
  const texts = text.split('\n');
  const merged = texts.map((line, at): Line => ({ text: line, end: at < texts.length - 1 ? end : '' }));
  const same = (a: Line, b: Line) => a.text === b.text && (a.end === '') === (b.end === '');

  const shorter = Math.min(old.length, merged.length);
  let head = 0;
  for (; head < shorter && same(old[head]!, merged[head]!); head++) merged[head] = old[head]!;
  let tail = 0;
  for (; tail < shorter - head && same(old.at(-1 - tail)!, merged.at(-1 - tail)!); tail++) {
    merged[merged.length - 1 - tail] = old.at(-1 - tail)!;
  }
  const oldMiddle = old.slice(head, old.length - tail);
  if (oldMiddle.some((line) => line.end !== '' && line.end !== end)) {
    const textOf = (line: Line) => line.text;
    const newMiddle = merged.slice(head, merged.length - tail);
    for (const [from, to] of commonLines(oldMiddle.map(textOf), newMiddle.map(textOf))) {
      const bothEnd = oldMiddle[from]!.end !== '' && newMiddle[to]!.end !== '';
      if (bothEnd) merged[head + to] = oldMiddle[from]!;
    }
  }
  return joinLines(merged);
}
