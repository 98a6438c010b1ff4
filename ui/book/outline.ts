/** The outline of a book: acts and turning points, volumes, and what each chapter is to bring. */

import { splitLines } from '../../common/text';
import type { CanonEntry } from './characters';
import { shortLine } from './ledgers';
import {
  headingsOf,
  listText,
  type OpenRange,
  rangeOf,
  type Section,
  sectionsOf,
  sectionText,
  tableRows,
} from './markdown-parts';
import type { SegmentPlan } from './segment-plans';

export interface OutlinePart extends OpenRange {
  readonly title: string;
  readonly text: string;
}

export interface ChapterOutline {
  readonly ch: number;
  readonly title: string;
  readonly text: string;
  /** The seventh planning step, or a segment plan written since. */
  readonly source: 'step7' | 'segment';
}

export interface Outline {
  readonly acts: readonly OutlinePart[];
  /** Turning points of the main line. */
  readonly turns: readonly string[];
  readonly volumes: readonly OutlinePart[];
  readonly chapterOutlines: readonly ChapterOutline[];
}

const TURNS_MAX = 12;
const TITLE_MAX = 20;
const TEXT_MAX = 120;

const ACT = /第[一二三四五六七八九十\d]+幕/;

function turnsIn({ text }: Section): string[] {
  return splitLines(text).flatMap((line) => {
    const turn = listText(line);
    return turn !== '' && turn !== line.trim() ? [turn] : [];
  });
}

function volumesIn({ text }: Section): OutlinePart[] {
  const headings = headingsOf(text);
  const listed =
    headings.length > 0
      ? headings.map((heading) => {
          const about = sectionText(text, heading, headings);
          return { title: heading.text, text: about, ...rangeOf(`${heading.text} ${about}`) };
        })
      : splitLines(text)
          .filter((line) => /^\s*[-*]\s+\S/.test(line))
          .map(listedVolume);
  return [...listed, ...tableRows(text).flatMap(tableVolume)];
}

function listedVolume(line: string): OutlinePart {
  const text = listText(line);
  const title = /^[^：:（(]*/.exec(text)?.[0] ?? '';
  const rest = text.slice(title.length);
  const about = /^[（(]([^）)]*)[）)]$/.exec(rest)?.[1] ?? rest.replace(/^[：:]+/, '');
  return { title: title.trim(), text: shortLine(about, TEXT_MAX), ...rangeOf(text) };
}

function tableVolume([first = '', name, range, ...about]: readonly string[]): OutlinePart[] {
  if (range === undefined || !/^第?\s*[一二三四五六七八九十\d]+\s*卷?$/.test(first)) return [];
  const volume = first.endsWith('卷') ? first : `${first.startsWith('第') ? '' : '第'}${first}卷`;
  return [{ title: `${volume} · ${name}`, text: about.join(' · '), ...rangeOf(`${range}章`) }];
}

/** A line such as "- 第5章：入宗 / 少年拜师"; nothing for any other. */
function parseChapterLine(line: string): ChapterOutline | null {
  const [, chapter, rest = ''] = /^第\s*(\d+)\s*章[：:、.。\s]*(.*)$/.exec(listText(line)) ?? [];
  if (!chapter) return null;
  const [, title = '', text = ''] = /^([^/｜：:]*)[/｜：:]?(.*)$/.exec(rest) ?? [];
  return {
    ch: Number(chapter),
    title: shortLine(title, TITLE_MAX),
    text: shortLine(text, TEXT_MAX),
    source: 'step7',
  };
}

function tableChapter([first = '', title, ...about]: readonly string[]): ChapterOutline[] {
  const chapter = /^第?\s*(\d+)\s*章?$/.exec(first)?.[1];
  if (!chapter || title === undefined) return [];
  return [{ ch: Number(chapter), title, text: about.filter(Boolean).join(' · '), source: 'step7' }];
}

const chaptersIn = ({ text }: Section): ChapterOutline[] => [
  ...tableRows(text).flatMap(tableChapter),
  ...splitLines(text).flatMap((line) => parseChapterLine(line) ?? []),
];

export function parseOutline(entries: readonly CanonEntry[]): Outline {
  const sectionsWith = (wanted: string, title: string, heading: RegExp) => {
    const entry = entries.find(
      (each) => each.category === wanted && each.title === title && each.enabled !== false,
    );
    return sectionsOf(entry?.content ?? '').filter((section) => heading.test(section.heading));
  };
  const outlines = new Map<number, ChapterOutline>();
  for (const outline of sectionsWith('chapter', '分卷分章', /章纲|每章一行/).flatMap(chaptersIn)) {
    if (!outlines.has(outline.ch)) outlines.set(outline.ch, outline);
  }
  return {
    acts: sectionsWith('outline', '主线大纲', ACT).map(({ heading, text }) => ({
      title: heading,
      text,
      ...rangeOf(heading),
    })),
    turns: sectionsWith('outline', '主线大纲', /转折/).flatMap(turnsIn).slice(0, TURNS_MAX),
    volumes: sectionsWith('chapter', '分卷分章', /卷纲/).flatMap(volumesIn),
    chapterOutlines: [...outlines.values()],
  };
}

/** The outlines with the lines of the segment plans in place of older ones, by chapter. */
export function mergeOutlines(
  outlines: readonly ChapterOutline[],
  segments: readonly SegmentPlan[],
): ChapterOutline[] {
  const merged = new Map(outlines.map((outline) => [outline.ch, outline]));
  for (const { chapters } of segments) {
    for (const [ch, line] of chapters) {
      merged.set(ch, { ch, title: '', text: shortLine(line, TEXT_MAX), source: 'segment' });
    }
  }
  return [...merged.values()].sort((a, b) => a.ch - b.ch);
}
