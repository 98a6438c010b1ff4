/** The text of a story's sections, and the manuscript that they make. */

export interface SectionText {
  readonly n: number;
  readonly title: string;
  readonly text: string;
}

export { countWords as countShortWords } from '../chapter/text-units';

const WRAPPED = /^```(?:markdown|md|text)?[^\S\n]*\r?\n([\s\S]*)\r?\n```$/i;
const HEADING = /^\s*#{1,3}\s*第\s*\d+\s*[节章][^\r\n]*[\r\n]+/;

/** A section as it is to be read: without a code fence around it or a heading "第 N 节" above it. */
export function stripLeadingHeading(text: string): string {
  const trimmed = text.trim();
  return (WRAPPED.exec(trimmed)?.[1]?.trim() ?? trimmed).replace(HEADING, '').trim();
}

const inOrder = (sections: readonly SectionText[]) => [...sections].sort((one, other) => one.n - other.n);

export function renderManuscript(
  title: string,
  sections: readonly SectionText[],
  intro: readonly string[] = [],
): string {
  const blurb = intro
    .map((sentence) => sentence.trim())
    .filter(Boolean)
    .join(' ');
  const lines = [
    ...(title.trim() ? [`# ${title.trim()}`] : []),
    ...(blurb ? [`> ${blurb}`] : []),
    ...inOrder(sections).flatMap((section) => [
      `## 第 ${section.n} 节 ${section.title.trim()}`.trimEnd(),
      '',
      section.text.trim(),
      '',
    ]),
  ];
  return `${lines.join('\n').trim()}\n`;
}

/** Nothing but the story. */
export const bodyOnly = (sections: readonly SectionText[]): string =>
  inOrder(sections)
    .map(({ text }) => text.trim())
    .filter(Boolean)
    .join('\n\n');
