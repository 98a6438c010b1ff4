import { head } from '../../common/text';
export interface ShelfSection {
  /** From 1, without gaps. */
  readonly idx: number;
  readonly title: string;
  readonly text: string;
}

const CN_DIGIT = '零〇一二三四五六七八九十百千两0-9';
const PIECE_CHARS = 20_000;
const MIN_HEADINGS = 3;
const TITLE_CHARS = 34;
const VOLUME_CHARS = 12;

interface Heading {
  readonly at: number;
  readonly kind: 'volume' | 'chapter';
  readonly title: string;
}

function headingsOf(text: string): Heading[] {
  const heading = new RegExp(
    `\\n[ \\t]*(?:#{1,6}[ \\t]*)?第[${CN_DIGIT}]{1,7}[ \\t]*([章回节卷部])[^\\n]*`,
    'g',
  );
  return [...text.matchAll(heading)].map(({ 0: line, 1: kind, index }) => ({
    at: index,
    kind: kind === '卷' || kind === '部' ? 'volume' : 'chapter',
    title: head(
      line
        .trim()
        .replace(/^#+\s*/, '')
        .replace(/\s+/g, ' '),
      TITLE_CHARS,
    ),
  }));
}

/** Cuts a text at its chapter headings, or at its volumes when it has no chapters; else gives nothing. */
function splitWholeBook(text: string): ShelfSection[] {
  const headings = headingsOf(text);
  const volumes = headings.filter(({ kind }) => kind === 'volume');
  const chapters = headings.filter(({ kind }) => kind === 'chapter');
  const used = chapters.length >= MIN_HEADINGS ? chapters : volumes;
  if (used.length < MIN_HEADINGS) return [];
  return used.map(({ at, kind, title }, index) => {
    const volume = kind === 'chapter' ? volumes.findLast((one) => one.at < at) : undefined;
    return {
      idx: index + 1,
      title: volume ? `${head(volume.title, VOLUME_CHARS)} / ${title}` : title,
      // What stands before the first heading is read with it.
      text: text.slice(index === 0 ? 0 : at, used[index + 1]?.at),
    };
  });
}

/** Cuts a text into pieces of the same length. */
function chunkText(text: string, size = PIECE_CHARS): ShelfSection[] {
  return Array.from({ length: Math.ceil(text.length / size) }, (_, index) => {
    const start = index * size;
    return {
      idx: index + 1,
      title: `第 ${index + 1} 段（约 ${Math.round(start / 1000)}k 字处）`,
      text: text.slice(start, start + size),
    };
  });
}

/** The chapters of a whole book, or pieces of it when it has no headings. */
export function sectionsOf(text: string): ShelfSection[] {
  const chapters = splitWholeBook(text.startsWith('\n') ? text : `\n${text}`);
  return chapters.length >= MIN_HEADINGS ? chapters : chunkText(text);
}
