/** A stretch of text, or one that matches what was searched for. */
export type Piece = string | { readonly hit: string };

/** Keeps the length, so that places in the copy are places in the text. */
const lowered = (text: string) =>
  Array.from({ length: text.length }, (_, at) => {
    const lower = text[at]!.toLocaleLowerCase();
    return lower.length === 1 ? lower : text[at];
  }).join('');

/** Cuts a text at the places where it holds the query, whatever the letter case. */
export function highlightMatch(
  text: string | null | undefined,
  query: string,
): readonly Piece[] | string | null {
  if (!text) return null;
  const wanted = lowered(query.trim());
  if (!wanted) return text;
  const searched = lowered(text);
  const pieces: Piece[] = [];
  let from = 0;
  for (let at = searched.indexOf(wanted); at >= 0; at = searched.indexOf(wanted, from)) {
    if (at > from) pieces.push(text.slice(from, at));
    from = at + wanted.length;
    pieces.push({ hit: text.slice(at, from) });
  }
  if (from < text.length) pieces.push(text.slice(from));
  return pieces;
}
