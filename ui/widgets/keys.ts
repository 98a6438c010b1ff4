/** How the key that saves is called on this computer. */
export const SAVE_KEY = globalThis.navigator?.userAgent.includes('Mac') ? '⌘S' : 'Ctrl+S';

interface KeyPress {
  readonly key: string;
  readonly keyCode?: number;
  readonly isComposing?: boolean;
  readonly nativeEvent?: { readonly isComposing?: boolean };
}

/**
 * Whether a key press belongs to an input method: it chooses, takes or drops a candidate, and means nothing to the
 * page. Some input methods name the key all the same.
 */
export const isComposing = ({ keyCode, nativeEvent, isComposing }: Omit<KeyPress, 'key'>): boolean =>
  keyCode === 229 || (nativeEvent?.isComposing ?? isComposing ?? false);

/** Whether a key press gives up what is open or typed. */
export const isEscape = (press: KeyPress): boolean => press.key === 'Escape' && !isComposing(press);

/** Whether a key press submits a one-line input. */
export const isEnterSubmit = (press: KeyPress): boolean => press.key === 'Enter' && !isComposing(press);
