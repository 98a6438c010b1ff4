/** The parts of a planning document that belong to one subject. */

import { splitLines } from '../../common/text';

const TOPICS = {
  places: /地理|地域|地图|疆域|版图|地点|场所/,
  hooks: /伏笔|爽点|回收|兑现/,
} as const;

export type Topic = keyof typeof TOPICS;

/** Headings of the second and third level begin a passage; it ends where one as high follows. */
function passagesOn(text: string, topic: Topic): string {
  const lines = splitLines(text);
  const passages: string[] = [];
  for (let at = 0; at < lines.length; at++) {
    const [, marks, title = ''] = /^(#{2,3}) (.*)$/.exec(lines[at]!) ?? [];
    if (!marks || !TOPICS[topic].test(title)) continue;
    const next = new RegExp(`^#{1,${marks.length}} `);
    const length = lines.slice(at + 1).findIndex((line) => next.test(line));
    const end = length < 0 ? lines.length : at + 1 + length;
    passages.push(lines.slice(at, end).join('\n').trimEnd());
    at = end - 1;
  }
  return passages.join('\n\n');
}

/** Places are spread over a world's description: without a passage of their own it is shown whole. */
export function shownText(text: string, topic?: Topic): string {
  if (!topic) return text;
  return passagesOn(text, topic) || (topic === 'places' ? text : '');
}
