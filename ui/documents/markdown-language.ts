import { StreamLanguage } from '@codemirror/language';

interface Place {
  fenced: boolean;
  /** What the rest of the line is, beside its inline marks. */
  block: 'heading' | 'quote' | null;
}

const INLINE: readonly (readonly [pattern: RegExp, token: string])[] = [
  [/^`[^`]+`/, 'monospace'],
  [/^\*\*[^*]+\*\*/, 'strong'],
  [/^\*[^*\s][^*]*\*/, 'emphasis'],
  [/^~~[^~]+~~/, 'strikethrough'],
  [/^!?\[[^\]]*\]\([^)]*\)/, 'link'],
];

/**
 * Markdown as novels use it, told line by line: a manuscript of a million characters without a blank line is one
 * paragraph to a full parser, which then reads all of it at every key. Indented lines are prose here, not code.
 */
export const markdownLanguage = StreamLanguage.define<Place>({
  name: 'markdown',
  startState: () => ({ fenced: false, block: null }),
  copyState: (place) => ({ ...place }),
  token(stream, place) {
    if (stream.sol()) {
      place.block = null;
      if (stream.match(/^\s*(?:```|~~~)/)) {
        place.fenced = !place.fenced;
        stream.skipToEnd();
        return 'processingInstruction';
      }
      if (!place.fenced) {
        if (stream.match(/^#{1,6}(?=\s)/)) {
          place.block = 'heading';
          return 'processingInstruction';
        }
        if (stream.match(/^>\s?/)) {
          place.block = 'quote';
          return 'processingInstruction';
        }
        if (stream.match(/^(?:-\s*){3,}$|^(?:\*\s*){3,}$/)) return 'contentSeparator';
        if (stream.match(/^\s*(?:[-*+]|\d+[.)])\s+/)) return 'processingInstruction';
      }
    }
    if (place.fenced) {
      stream.skipToEnd();
      return 'monospace';
    }
    if (stream.match(/^\\./)) return place.block;
    const mark = INLINE.find(([pattern]) => stream.match(pattern));
    if (mark) return mark[1];
    stream.next();
    stream.eatWhile(/[^\\`*~![]/);
    return place.block;
  },
});
