/** The heading line that a chapter's text begins with. */

import { toLf } from './text';

/** The label "第N章", what follows it on the line, and the blank lines after. */
export const CHAPTER_HEADING =
  /^(\uFEFF?#{1,6}[ \t]*第[0-9０-９零〇一二三四五六七八九十百千两]+章)([^\r\n]*)(?:\r?\n(?:[ \t]*\r?\n)*|$)/;

const bodyOf = (text: string) => toLf(text).replace(CHAPTER_HEADING, '');

/** Whether only the heading differs: what was found out about such a chapter still holds. */
export const isSameBody = (one: string, other: string): boolean => bodyOf(one) === bodyOf(other);
