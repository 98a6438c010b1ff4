/** One "## " section of a chapter's summary file. */

interface Heading {
  readonly title: string;
  /** Where its line begins. */
  readonly at: number;
}

const headingsOf = (text: string): Heading[] =>
  [...text.matchAll(/^##[ \t]+([^\n]*)/gm)].map((line) => ({
    title: line[1]!.replace(/[ \t]*\r?$/, ''),
    at: line.index,
  }));

const LINE_ENDS = /[\r\n]+$/;

/** Replaces the section where it stands; a new one goes where the file's order wants it, else to the end. */
export function upsertSummarySection(text: string, heading: string, section: string): string {
  if (section.trim() === '') return text;
  const lineEnd = text.includes('\r\n') ? '\r\n' : '\n';
  const content = section.replace(/\r\n|\r|\n/g, lineEnd).replace(LINE_ENDS, '');
  const headings = headingsOf(text);
  const placeOf = (title: string) => headings.findIndex((each) => each.title.trim() === title);

  const own = placeOf(heading);
  if (own >= 0) {
    const { at } = headings[own]!;
    const end = headings[own + 1]?.at ?? text.length;
    const gap = LINE_ENDS.exec(text.slice(at, end))?.[0] ?? '';
    return text.slice(0, at) + content + gap + text.slice(end);
  }
  const mood = placeOf('情绪');
  const next = mood >= 0 ? headings[mood + 1] : headings[placeOf('爽点')];
  if (next) return text.slice(0, next.at) + content + lineEnd + lineEnd + text.slice(next.at);

  const tail = LINE_ENDS.exec(text)?.[0] ?? '';
  const body = text.slice(0, text.length - tail.length);
  return (body && body + lineEnd + lineEnd) + content + tail;
}
