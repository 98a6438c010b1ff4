/** Whether anything stands selected after an undo decides what the next word writes over. */

/**
 * How far the selection that begins at `start` reaches into what the undo has brought back. For a word from an input
 * method the browser selects as many characters behind the cursor as its spelling had, and the next word would take them
 * away.
 */
export function endOfUndone(before: string, after: string, start: number, end: number): number {
  const longest = Math.min(before.length, after.length) - start;
  let same = 0;
  while (same < longest && before.at(-1 - same) === after.at(-1 - same)) same++;
  return Math.max(start, Math.min(end, after.length - same));
}

/** Watches the text fields of this window. */
export function keepCursorAfterUndo(): void {
  let before = '';
  const fieldOf = ({ inputType, target }: Event & { inputType?: string }) =>
    inputType === 'historyUndo' &&
    (target instanceof HTMLTextAreaElement || target instanceof HTMLInputElement) &&
    target;
  document.addEventListener(
    'beforeinput',
    (event) => {
      const field = fieldOf(event);
      if (field) before = field.value;
    },
    true,
  );
  document.addEventListener(
    'input',
    (event) => {
      const field = fieldOf(event);
      if (!field || field.selectionStart === null) return;
      const { value, selectionStart: start, selectionEnd, selectionDirection } = field;
      const end = endOfUndone(before, value, start, selectionEnd!);
      if (end !== selectionEnd) field.setSelectionRange(start, end, selectionDirection ?? undefined);
    },
    true,
  );
}
