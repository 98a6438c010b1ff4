/** The files that a manuscript comes in, and what their names say. */

import { chapterOfPath } from '../../common/chapters';
import { CN_NUM, cnToInt } from '../../common/numerals';

export interface ManuscriptFile {
  readonly name: string;
  readonly text: string;
}

/** The number of a heading. */
export const NUM_CLASS = `[${CN_NUM}0-9０-９]{1,8}`;

const SECTION = new RegExp(`第[ \\t]*(${NUM_CLASS})[ \\t]*节`);

export function chapterNumOfFileName(name: string): number | null {
  const section = SECTION.exec(name)?.[1];
  return chapterOfPath(name) ?? (section === undefined ? null : cnToInt(section));
}
