const withoutLastBreak = (text: string) => (text.endsWith('\n') ? text.slice(0, -1) : text);

/** Whether two texts are the same to a reader: saving keeps the file's own last line break. */
export const isSameText = (a: string, b: string): boolean =>
  a === b || (Math.abs(a.length - b.length) <= 1 && withoutLastBreak(a) === withoutLastBreak(b));
