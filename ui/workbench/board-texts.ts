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

/** A guess from the size of the file. Too small a file says nothing. */
export const wordsOfSize = (bytes: number, characterBytes = 3): string => {
  const words = bytes / characterBytes;
  return words < 100 ? '' : `约 ${grouped(Math.round(words / 100) * 100)} 字`;
};
