/** Finds the chapters in a manuscript by the headings that Chinese web fiction uses. */

import { head, toLf } from '../../common/text';

/** 万 is no numeral of a heading. */
export const CN_NUM = '零〇一二三四五六七八九十百千两';
const DIGIT: Readonly<Record<string, number>> = {
  零: 0,
  〇: 0,
  一: 1,
  二: 2,
  两: 2,
  三: 3,
  四: 4,
  五: 5,
  六: 6,
  七: 7,
  八: 8,
  九: 9,
};
const UNIT: Readonly<Record<string, number>> = { 十: 10, 百: 100, 千: 1000 };

/** The number of a heading. */
export const NUM_CLASS = `[${CN_NUM}0-9０-９]{1,8}`;
const SEP = String.raw`[ \t\u3000]*[:：、.．\-—–_·]*[ \t\u3000]*`;
const MARK = String.raw`^[ \t\u3000]*(?:#{1,4}[ \t]*)?`;
const headingOf = (kinds: string) =>
  new RegExp(`${MARK}第[ \\t]*(${NUM_CLASS})[ \\t]*[${kinds}](${SEP})(.*)$`, 's');
const CH_RE = headingOf('章回节话');
const VOL_RE = headingOf('卷部集篇');

/** The whole number that a numeral means; null for none. */
export function cnToInt(text: string): number | null {
  const numeral = text.trim().normalize('NFKC');
  if (numeral === '') return null;
  if (/^[0-9]+$/.test(numeral)) return Number(numeral);
  const characters = [...numeral];
  if (characters.every((character) => character in DIGIT)) {
    return Number(characters.map((character) => DIGIT[character]).join(''));
  }
  let total = 0;
  let digit = 0;
  for (const character of characters) {
    const unit = UNIT[character];
    if (unit !== undefined) {
      // Only ten is said without a digit before it.
      total += (digit === 0 && unit === 10 ? 1 : digit) * unit;
      digit = 0;
    } else if (character in DIGIT) {
      digit = DIGIT[character]!;
    } else {
      return null;
    }
  }
  return total + digit;
}

/** Whether what follows a number can be a title and not a sentence of the text. */
const plausibleTitle = (title: string): boolean =>
  title.length <= 40 && !title.includes('。') && !(title.includes('，') && title.length > 24);

interface Heading {
  readonly num: number | null;
  readonly title: string;
  /** Something stands between the number and the title, or there is no title. */
  readonly isClear: boolean;
}

function readHeading(line: string, pattern: RegExp): Heading | null {
  const [, numeral, separator, rest] = pattern.exec(line) ?? [];
  if (numeral === undefined || rest === undefined) return null;
  const title = rest.trim();
  if (!plausibleTitle(title)) return null;
  return { num: cnToInt(numeral), title, isClear: separator !== '' || title === '' };
}

interface SplitChapter {
  readonly num: number | null;
  readonly title: string;
  /** The volume that it stands in, as its heading says; empty for none. */
  readonly volume: string;
  /** Without the heading. */
  readonly text: string;
}

export interface ManuscriptSplit {
  readonly chapters: readonly SplitChapter[];
  /** What stands before the first chapter. */
  readonly preface: string;
}

const volumeLabel = (line: string) => head(line.replace(new RegExp(MARK), '').trim(), 40);
const bodyOf = (lines: readonly string[]) => lines.join('\n').trim();

export function splitManuscript(text: string): ManuscriptSplit {
  const chapters: SplitChapter[] = [];
  const preface: string[] = [];
  let volume = '';
  let open: (Omit<SplitChapter, 'text'> & { readonly lines: string[] }) | null = null;
  const close = () => {
    if (open)
      chapters.push({ num: open.num, title: open.title, volume: open.volume, text: bodyOf(open.lines) });
  };

  for (const line of toLf(text.replace(/^\uFEFF/, '')).split('\n')) {
    const volumeHeading = readHeading(line, VOL_RE);
    if (volumeHeading) {
      volume = volumeLabel(line);
      // 第二集团军奉命开拔 is a sentence: where that may be so, the text keeps it.
      if (!volumeHeading.isClear) open?.lines.push(line);
      continue;
    }
    const heading = readHeading(line, CH_RE);
    if (heading) {
      close();
      open = { num: heading.num, title: heading.title, volume, lines: [] };
    } else {
      (open?.lines ?? preface).push(line);
    }
  }
  close();
  return { chapters, preface: bodyOf(preface) };
}
