import { ChangeSet, type ChangeSpec, type Text } from '@codemirror/state';
import { commonLines } from '../../common/common-lines';

/** A longer stretch counts as rewritten: to look for what it still has in common would take too long. */
const COMPARED_CHARS = 4000;

interface Stretch {
  readonly from: number;
  readonly before: string;
  readonly after: string;
}

/** The stretch without the text that both versions have at its start and its end. */
export function trimmed({ from, before, after }: Stretch): Stretch {
  const shorter = Math.min(before.length, after.length);
  let head = 0;
  while (head < shorter && before[head] === after[head]) head++;
  let tail = 0;
  while (tail < shorter - head && before.at(-1 - tail) === after.at(-1 - tail)) tail++;
  return {
    from: from + head,
    before: before.slice(head, before.length - tail),
    after: after.slice(head, after.length - tail),
  };
}

/** The stretches between the pieces that two texts have in common. The pieces joined are the whole text. */
function between(from: number, before: readonly string[], after: readonly string[]): Stretch[] {
  const stretches: Stretch[] = [];
  let [x, y, at] = [0, 0, from];
  for (const [nextX, nextY] of [...commonLines(before, after), [before.length, after.length] as const]) {
    const stretch = {
      from: at,
      before: before.slice(x, nextX).join(''),
      after: after.slice(y, nextY).join(''),
    };
    if (stretch.before !== stretch.after) stretches.push(stretch);
    at += stretch.before.length + (before[nextX]?.length ?? 0);
    [x, y] = [nextX + 1, nextY + 1];
  }
  return stretches;
}

const linesOf = (text: string) => text.match(/[^\n]*\n|[^\n]+$/g) ?? [];

/** The single differences of two texts, so that a cursor, a selection or a mark between them keeps its place. */
function differences(before: string, after: string): Stretch[] {
  const whole = trimmed({ from: 0, before, after });
  return between(whole.from, linesOf(whole.before), linesOf(whole.after))
    .map(trimmed)
    .flatMap((stretch) =>
      stretch.before.length + stretch.after.length > COMPARED_CHARS
        ? [stretch]
        : between(stretch.from, [...stretch.before], [...stretch.after]),
    );
}

export const changesTo = (doc: Text, next: Text): ChangeSpec[] =>
  differences(doc.toString(), next.toString()).map(({ from, before, after }) => ({
    from,
    to: from + before.length,
    insert: after,
  }));

/** Where lines of a text are in the next version of it; a line beyond the end stays beyond the end. */
export function linesIn(next: Text, doc: Text, lines: readonly number[]): readonly number[] {
  if (doc.eq(next)) return lines;
  const changes = ChangeSet.of(changesTo(doc, next), doc.length);
  return lines.map((line) => {
    if (line > doc.lines) return line - doc.lines + next.lines;
    return line < 1 ? line : next.lineAt(changes.mapPos(doc.line(line).from, 1)).number;
  });
}

/** Where places of one text are in the next; a place whose surroundings are gone is where they were. */
export function placesIn(next: string, text: string, places: readonly number[]): number[] {
  const changes = differences(text, next);
  return places.map((place) =>
    changes
      .filter(({ from }) => from < place)
      .reduce(
        (moved, { from, before, after }) =>
          moved + (from + before.length > place ? from - place : after.length - before.length),
        place,
      ),
  );
}
