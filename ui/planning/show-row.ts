/** Brings one row of a long list to the reader's eye. */

const isCalm = () => matchMedia('(prefers-reduced-motion: reduce)').matches;

export function scrollTo(element: Element, block: ScrollLogicalPosition): void {
  element.scrollIntoView({ behavior: isCalm() ? 'auto' : 'smooth', block });
}

const HIGHLIGHT_MS = 1400;
const timers = new WeakMap<HTMLElement, ReturnType<typeof setTimeout>>();

/** The row that carries this key as `data-row`, if it is shown. */
export const rowAt = (list: HTMLElement | null, key: string): HTMLElement | null =>
  list?.querySelector<HTMLElement>(`[data-row="${CSS.escape(key)}"]`) ?? null;

/** Moves a row into the middle of the view and marks it for a moment. */
export function pointAt(row: HTMLElement): void {
  scrollTo(row, 'center');
  clearTimeout(timers.get(row));
  row.dataset.pointed = '';
  timers.set(
    row,
    setTimeout(() => delete row.dataset.pointed, HIGHLIGHT_MS),
  );
}
