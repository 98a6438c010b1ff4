import { SearchQuery, setSearchQuery } from '@codemirror/search';
import { EditorState } from '@codemirror/state';

const ESCAPES: Readonly<Record<string, string>> = { n: '\n', r: '\r', t: '\t', '\\': '\\' };

/**
 * The search compares texts in a form that takes "　" for " " and "…" for "...": to whoever replaces them all, these are
 * different characters.
 */
function exact({ search, caseSensitive, replace, wholeWord }: SearchQuery): SearchQuery {
  const folded = (text: string) => (caseSensitive ? text : text.toLowerCase());
  const wanted = folded(search.replace(/\\([nrt\\])/g, (_, letter) => ESCAPES[letter]!));
  const test = (found: string) => folded(found) === wanted;
  return new SearchQuery({ search, caseSensitive, replace, wholeWord, test });
}

/** The search panel asks anew with every key; each of its questions is made exact. */
export const exactSearch = EditorState.transactionExtender.of(({ effects }) => {
  const asked = effects.findLast((effect) => effect.is(setSearchQuery))?.value;
  return asked && !asked.regexp ? { effects: setSearchQuery.of(exact(asked)) } : null;
});
