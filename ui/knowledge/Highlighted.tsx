import styles from './Highlighted.module.css';
import { highlightMatch } from './highlight';

interface HighlightedProps {
  text: string | null | undefined;
  query: string;
}

/** A text with what was searched for marked in it. */
export function Highlighted({ text, query }: HighlightedProps) {
  const pieces = highlightMatch(text, query);
  if (typeof pieces === 'string' || pieces === null) return pieces;
  return pieces.map((piece, index) =>
    typeof piece === 'string' ? (
      piece
    ) : (
      // biome-ignore lint/suspicious/noArrayIndexKey: the pieces have no state and no other name than their place.
      <mark key={index} className={styles.hit}>
        {piece.hit}
      </mark>
    ),
  );
}
