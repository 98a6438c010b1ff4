import { type EditorView, ViewPlugin } from '@codemirror/view';
import { halfWidth } from '../../common/text';
import { isComposing } from '../widgets/keys';

/** The editor's panels hear each key only as an input method leaves it to them, and read a full-width line number. */
export const panelKeys = ViewPlugin.define(({ dom, contentDOM }: EditorView) => {
  const hear = (event: Event) => {
    if (contentDOM.contains(event.target as Node)) return;
    if (isComposing(event as KeyboardEvent)) return event.stopPropagation();
    const line = dom.querySelector<HTMLInputElement>('.cm-goto-line input');
    if (line) line.value = halfWidth(line.value);
  };
  const heard = ['keydown', 'submit'];
  for (const name of heard) dom.addEventListener(name, hear, true);
  return {
    destroy() {
      for (const name of heard) dom.removeEventListener(name, hear, true);
    },
  };
});
