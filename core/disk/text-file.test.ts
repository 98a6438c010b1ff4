import iconv from 'iconv-lite';
import { describe, expect, it } from 'vitest';
import type { LineEnding, TextEncoding } from '../../common/text';
import { splitKeepEol } from '../../common/text';
import {
  decodeLongText,
  decodeText,
  detectLineEnding,
  encodeText,
  mergeIntoOriginal,
  platformLineEnding,
} from './text-file';

const failure = (code: string, message: string) =>
  expect.objectContaining({ name: 'HostError', code, message });
const bytes = (...values: number[]) => Buffer.from(values);
const binary = failure('ENCODING_UNSUPPORTED', '这是二进制文件，不能按文本读写');

const CHINESE = '第一章 风起\r\n　　他推开门，雨还在下。\r\n「你来了。」她说。\r\n';
const TAIWANESE = '第一章 風起\n　　他推開門，雨還在下。她問：「你來了？」他點點頭，沒有說話。\n';
const JAPANESE = '第一章\n　彼は静かに扉を開けた。雨はまだ降っている。「来たのね」と彼女は言った。\n';
const KOREAN =
  '제1장 바람\n그는 조용히 문을 열었다. 비는 아직 내리고 있었다. “왔구나.” 그녀가 낮은 목소리로 말했다.\n' +
  '천마(天魔)의 검이 어둠 속에서 푸른 빛을 뿜었고, 누구도 먼저 움직이지 못했다.\n';

describe('decodeText and encodeText', () => {
  it.each<[TextEncoding, boolean, string]>([
    ['utf-8', false, ''],
    ['utf-8', false, 'plain'],
    ['utf-8', false, `${CHINESE}🖋`],
    ['utf-8', true, `\ufeff${CHINESE}`],
    ['utf-16le', true, `${CHINESE}🖋`],
    ['utf-16be', true, `\ufeff${CHINESE}🖋`],
    ['gb18030', false, `${CHINESE}𠮷🖋`],
    ['big5', false, TAIWANESE],
    ['shift_jis', false, JAPANESE],
    ['euc-kr', false, KOREAN],
  ])('read and write %s (mark: %s) byte for byte', (encoding, hasBom, text) => {
    const mark = hasBom
      ? { 'utf-8': [0xef, 0xbb, 0xbf], 'utf-16le': [0xff, 0xfe], 'utf-16be': [0xfe, 0xff] }
      : {};
    const body = iconv.encode(text, encoding);
    const file = Buffer.concat([bytes(...((mark as Record<string, number[]>)[encoding] ?? [])), body]);
    expect(decodeText(file)).toEqual({ text, encoding, hasBom, lineEnding: detectLineEnding(text) });
    expect(encodeText(text, encoding, hasBom)).toEqual(file);
  });

  it.each<[TextEncoding, string]>([
    ['utf-8', `${CHINESE}𠮷🖋\n`],
    ['gb18030', `${CHINESE}𠮷🖋\n`],
    ['big5', TAIWANESE],
    ['shift_jis', JAPANESE],
    ['euc-kr', KOREAN],
  ])('read a whole novel in %s with pauses for others', async (encoding, lines) => {
    const text = lines.repeat(12_000);
    let pauses = 0;
    const pause = async () => void pauses++;
    const read = await decodeLongText(iconv.encode(text, encoding), pause);
    expect([read.encoding, read.text === text]).toEqual([encoding, true]);
    expect(pauses).toBeGreaterThan(2);
  });

  it('keep the wide blanks of old Chinese programs', () => {
    const file = Buffer.concat([bytes(0xa3, 0xa0, 0xa1, 0xa1), iconv.encode(CHINESE, 'gb18030')]);
    const { text, encoding } = decodeText(file);
    expect([text.trim(), encoding]).toEqual([CHINESE.trim(), 'gb18030']);
    expect(encodeText(text, encoding, false)).toEqual(file);
  });

  it('prefer GB18030 among readings that are equally plausible', () => {
    const file = iconv.encode('王国', 'gb18030');
    expect(encodeText(iconv.decode(file, 'big5'), 'big5', false)).toEqual(file);
    expect(decodeText(file)).toMatchObject({ text: '王国', encoding: 'gb18030' });
  });

  it.each(['他推开门，雨还在下。\n────\n她没有说话。', 'α：开始写第三章', '今天去买の茶，顺便看看她'])(
    'see a short note for what it is, whatever else is drawn in it: %s',
    (text) => expect(decodeText(iconv.encode(text, 'gb18030'))).toMatchObject({ text, encoding: 'gb18030' }),
  );

  it.each([
    [
      'a UTF-8 mark before other bytes',
      bytes(0xef, 0xbb, 0xbf, 0xc4, 0xe3),
      failure('ENCODING_UNSUPPORTED', '文件带 UTF-8 BOM 但内容不是合法 UTF-8'),
    ],
    [
      'half a UTF-16 character',
      bytes(0xff, 0xfe, 0x41, 0, 0x42),
      failure('ENCODING_UNSUPPORTED', '文件无法按 utf-16le 无损解码'),
    ],
    [
      'half a UTF-16 character, big end first',
      bytes(0xfe, 0xff, 0, 0x41, 0x42),
      failure('ENCODING_UNSUPPORTED', '文件无法按 utf-16be 无损解码'),
    ],
    ['UTF-16 without a mark', iconv.encode('a中文', 'utf-16le'), binary],
    ['a zero byte', bytes(0xc4, 0xe3, 0), binary],
    ['more than 5 % control bytes', Buffer.concat([Buffer.alloc(18, 0xc4), bytes(1)]), binary],
    [
      'bytes of no encoding',
      bytes(0x41, 0xff, 0xff, 0x41),
      failure(
        'ENCODING_UNSUPPORTED',
        '无法识别文件编码（非 UTF-8 / GB18030 / BIG5 / Shift_JIS / EUC-KR），已拒绝按文本处理',
      ),
    ],
  ])('refuse %s', (_, file, error) => {
    expect(() => decodeText(file)).toThrow(error);
  });

  it('read control bytes in valid UTF-8, and up to 5 % of them elsewhere', () => {
    expect(decodeText(Buffer.alloc(4)).text).toBe('\0\0\0\0');
    expect(decodeText(iconv.encode(`${'你'.repeat(9)}a\x01`, 'gb18030')).encoding).toBe('gb18030');
  });

  it('refuse to write a character that the encoding lacks', () => {
    for (const encoding of ['big5', 'shift_jis'] as const) {
      expect(() => encodeText('这里', encoding, false)).toThrow(
        failure(
          'ENCODING_UNREPRESENTABLE',
          `新内容里有 ${encoding.toUpperCase()} 无法表示的字符；可选择“另存为 UTF-8”`,
        ),
      );
    }
    expect(() => encodeText('你\ufffd', 'gb18030', false)).toThrow('GB18030 无法表示');
    expect(encodeText('你', 'gb18030', true)).toEqual(bytes(0xc4, 0xe3));
  });
});

it.each<[string, LineEnding]>([
  ['a', platformLineEnding()],
  ['a\r\nb\r\n', 'crlf'],
  [`${'a\r\n'.repeat(9)}a\n`, 'crlf'],
  [`${'a\n'.repeat(9)}a\r`, 'lf'],
  [`${'a\r\n'.repeat(8)}a\na\n`, 'mixed'],
  ['a\rb\r', 'mixed'],
])('finds the line ending of %j', (text, ending) => {
  expect(detectLineEnding(text)).toBe(ending);
});

describe('mergeIntoOriginal', () => {
  it.each<[string, string, string, LineEnding, string]>([
    ['changes one line of three', 'a\r\nb\nc', 'a\nB\nc', 'mixed', 'a\r\nB\nc'],
    [
      'keeps the line breaks between two changes',
      'a\nb\r\nc\rd\ne',
      'A\nb\nc\nd\nE',
      'crlf',
      'A\nb\r\nc\rd\nE',
    ],
    ['gives new lines no end of old ones', 'a\nb\r\n', 'a\nx\ny\n', 'mixed', 'a\nx\ny\n'],
    ['adds an empty line after a lone CR', 'a\rb\r', 'a\n\nb\nc', 'mixed', 'a\r\rb\rc\r'],
    ['keeps a lone CR apart from an LF', 'a\rb\n\nc', 'a\n\nc', 'mixed', 'a\r\rc'],
    ['restores a final line break', 'a\r\nb\r\n', 'a\nB', 'crlf', 'a\r\nB\r\n'],
    ['lets a file become empty', 'a\n', '', 'lf', ''],
    ['opens the end of a file that had none', 'a\r\nb', 'a\nb\nc', 'crlf', 'a\r\nb\r\nc'],
    ['drops lines', 'a\r\nb\nc\r\n', 'a\nc\n', 'crlf', 'a\r\nc\r\n'],
    ['repeats lines', 'a\n\r\na\n', 'a\n\na\n\na\n', 'crlf', 'a\n\r\na\n\r\na\r\n'],
  ])('%s', (_, current, edited, ending, expected) => {
    expect(mergeIntoOriginal(current, edited, ending)).toBe(expected);
  });

  it('leaves every untouched byte of real files alone', () => {
    const random = seeded(20);
    const pick = <T>(list: readonly T[]) => list[Math.floor(random() * list.length)]!;
    const samples: [TextEncoding, boolean, string][] = [
      ['utf-8', false, CHINESE],
      ['utf-8', true, CHINESE],
      ['utf-16le', true, CHINESE],
      ['utf-16be', true, CHINESE],
      ['gb18030', false, CHINESE],
      ['big5', false, TAIWANESE],
      ['shift_jis', false, JAPANESE],
      ['euc-kr', false, KOREAN],
    ];
    for (const [encoding, hasBom, sample] of samples) {
      for (const ends of [['\n'], ['\r\n'], ['\n', '\r\n'], ['\n', '\r\n', '\r']]) {
        const sentences = splitKeepEol(sample).flatMap((line) => line.text || []);
        // Every line is one of a kind, so that there is only one answer to which of them an edit left alone.
        const lines = Array.from({ length: 200 }, (_, at) => ({
          text: `${at}${pick(sentences)}`,
          end: pick(ends),
        }));
        const file = encodeText(lines.map((line) => line.text + line.end).join(''), encoding, hasBom);

        const shown = decodeText(file);
        const edited = shown.text.replace(/\r\n?/g, '\n').split('\n');
        const touched = new Set(Array.from({ length: 5 }, () => Math.floor(random() * lines.length)));
        for (const at of touched) edited[at] += pick(sentences);
        const merged = mergeIntoOriginal(shown.text, edited.join('\n'), shown.lineEnding);
        const written = decodeText(encodeText(merged, shown.encoding, shown.hasBom));

        expect([written.encoding, written.hasBom]).toEqual([encoding, hasBom]);
        const after = splitKeepEol(written.text);
        const changed = lines.flatMap((line, at) =>
          line.text === after[at]?.text && line.end === after[at]?.end ? [] : at,
        );
        expect(changed).toEqual([...touched].sort((a, b) => a - b));
      }
    }
  });
});

/** Numbers from 0 to 1 that are the same in every run. */
function seeded(seed: number): () => number {
  let state = seed;
  return () => {
    state = (Math.imul(state, 1664525) + 1013904223) >>> 0;
    return state / 2 ** 32;
  };
}
