interface KeyPress {
  readonly key: string;
  readonly keyCode?: number;
  readonly isComposing?: boolean;
  readonly nativeEvent?: { readonly isComposing?: boolean };
}

/** Whether a key press submits a one-line input: Enter, but not the one that takes an input method's candidate. */
export const isEnterSubmit = (press: KeyPress): boolean =>
  press.key === 'Enter' &&
  press.keyCode !== 229 &&
  !(press.nativeEvent?.isComposing ?? press.isComposing ?? false);
