/** What the chapter board says of a chapter. */

import { countWords } from '../chapter/text-units';
import { grouped } from '../state/amounts';

const EXCERPT = 28;

/** The first written line of a chapter, as much of it as fits into a row. */
export function excerptOf(body: string): string {
  const line = [...(body.split('\n').find((each) => each.trim()) ?? '').trim()];
  return line.length > EXCERPT ? `${line.slice(0, EXCERPT).join('')}…` : line.join('');
}

export const exactWords = (body: string): string => `${grouped(countWords(body))} 字`;

/** A guess from the size of the file: three bytes make a character. Too small a file says nothing. */
export const wordsOfSize = (bytes: number): string =>
  bytes / 3 < 100 ? '' : `约 ${grouped(Math.round(bytes / 300) * 100)} 字`;
