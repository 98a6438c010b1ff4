/** The heading line that a chapter's text begins with. */

import { CN_NUM } from './numerals';
import { toLf } from './text';

/** The label "第N章", what follows it on the line, and the blank lines after. */
export const CHAPTER_HEADING = new RegExp(
  String.raw`^(\uFEFF?#{1,6}[ \t]*第[0-9０-９${CN_NUM}]+[章回话話])([^\r\n]*)(?:\r?\n(?:[ \t]*\r?\n)*|$)`,
);

export const withoutHeading = (text: string) => toLf(text).replace(CHAPTER_HEADING, '');

/** Whether only the heading differs: what was found out about such a chapter still holds. */
export const isSameBody = (one: string, other: string): boolean =>
  withoutHeading(one) === withoutHeading(other);
