import { useBooks } from './book-state';

/** Names the book that a page outside of any book works for. */
export function CurrentBook() {
  const { current, workspace } = useBooks();
  const name = current?.name ?? workspace?.name;
  return (
    name && (
      <span>
        当前书：<b className="book-title">《{name}》</b>
      </span>
    )
  );
}
