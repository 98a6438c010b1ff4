/** Brings one row of a long list to the reader's eye. */

/** Smooth, unless the system asks for less motion. */
const behavior = () => (matchMedia('(prefers-reduced-motion: reduce)').matches ? 'auto' : 'smooth');

export const scrollTo = (element: Element, block: ScrollLogicalPosition): void =>
  element.scrollIntoView({ behavior: behavior(), block });

export const scrollToTop = (element: Element | null): void =>
  element?.scrollTo({ top: 0, behavior: behavior() });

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
