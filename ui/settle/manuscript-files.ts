/** The files that a manuscript comes in, and what their names say. */

import { chapterHeadName, chapterOfPath } from '../../common/chapters';
import { CN_NUM, cnToInt } from '../../common/numerals';

export interface ManuscriptFile {
  readonly name: string;
  readonly text: string;
}

/** The number of a heading. */
export const NUM_CLASS = `[${CN_NUM}0-9０-９]{1,8}`;

const NUMERALS = new RegExp(`[${CN_NUM}]+`, 'g');
/** The parts of a book in three files or two. */
const PART = /(?<![\p{L}])[上中下](?=[卷部集篇册]?(?![\p{L}]))/gu;
const PARTS = '上中下';

/** A file name whose numerals sort by what they mean. */
const sortKey = (name: string): string =>
  name
    .replace(NUMERALS, (numeral) => String(cnToInt(numeral) ?? numeral))
    .replace(PART, (part) => String(PARTS.indexOf(part)));

const collator = new Intl.Collator('zh', { numeric: true });
export const natural = (one: string, other: string): number => collator.compare(sortKey(one), sortKey(other));

const SECTION = new RegExp(`第[ \\t]*(${NUM_CLASS})[ \\t]*节`);

export function chapterNumOfFileName(name: string): number | null {
  const section = SECTION.exec(name)?.[1];
  return chapterOfPath(name) ?? (section === undefined ? null : cnToInt(section));
}

export const titleOfFileName = chapterHeadName;
