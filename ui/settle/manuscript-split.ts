/** Finds the chapters in a manuscript by the headings that Chinese web fiction uses. */

import { CN_NUM, cnToInt } from '../../common/numerals';
import { head, toLf } from '../../common/text';

/** The number of a heading. */
export const NUM_CLASS = `[${CN_NUM}0-9０-９]{1,8}`;
const SEP = String.raw`[ \t\u3000]*[:：、.．\-—–_·]*[ \t\u3000]*`;
const MARK = String.raw`^[ \t\u3000]*(?:#{1,4}[ \t]*)?`;
const headingOf = (kinds: string) =>
  new RegExp(`${MARK}第[ \\t]*(${NUM_CLASS})[ \\t]*[${kinds}](${SEP})(.*)$`, 's');
const CH_RE = headingOf('章回节话');
const VOL_RE = headingOf('卷部集篇');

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
