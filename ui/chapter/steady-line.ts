import { type RefObject, useEffect } from 'react';

/** What decides where a text field breaks its lines. */
const SETTERS = ['font', 'letterSpacing', 'lineHeight', 'padding', 'tabSize', 'wordBreak'] as const;

/** How far below a field's top the line with its cursor stands, were the field so many pixels wide. */
function lineTop(field: HTMLTextAreaElement, width: number): number {
  const copy = document.createElement('div');
  const set = getComputedStyle(field);
  for (const name of SETTERS) copy.style[name] = set[name];
  Object.assign(copy.style, {
    position: 'absolute',
    visibility: 'hidden',
    boxSizing: 'border-box',
    width: `${width}px`,
    whiteSpace: 'pre-wrap',
    overflowWrap: 'break-word',
  });
  const cursor = document.createElement('span');
  // A word that begins before the cursor may stand whole on the next line.
  cursor.textContent = field.value.slice(field.selectionEnd, field.selectionEnd + 1) || '.';
  copy.append(field.value.slice(0, field.selectionEnd), cursor);
  document.body.append(copy);
  const { offsetTop } = cursor;
  copy.remove();
  return offsetTop;
}

/** Where the field is scrolled: it grows with its text itself. */
export function scrollerOf(field: HTMLElement): HTMLElement | null {
  const parent = field.parentElement;
  return parent && getComputedStyle(parent).overflowY !== 'auto' ? scrollerOf(parent) : parent;
}

/** The line with the cursor stays where it is on screen when the text gets another width: a panel opens beside it. */
export function useSteadyLine(field: RefObject<HTMLTextAreaElement | null>, isShown: boolean): void {
  useEffect(() => {
    const text = field.current;
    const view = text && scrollerOf(text);
    if (!isShown || !text || !view) return;
    let width = text.clientWidth;
    const observer = new ResizeObserver(() => {
      const before = width;
      width = text.clientWidth;
      // A hidden page has no width: what it comes back with is compared with what it had.
      if (width === 0) width = before;
      if (width === before) return;
      const wasAt = lineTop(text, before);
      const onScreen = text.getBoundingClientRect().top + wasAt - view.getBoundingClientRect().top;
      // Somebody reads elsewhere in the text.
      if (onScreen < 0 || onScreen > view.clientHeight) return;
      view.scrollTop += lineTop(text, width) - wasAt;
    });
    observer.observe(text);
    return () => observer.disconnect();
  }, [field, isShown]);
}
