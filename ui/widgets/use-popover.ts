import { useRef, useState } from 'react';

/**
 * The open state of an AnchoredPopover and the button that it hangs from, to which the focus returns:
 * `const { toggle, ...popover } = usePopover()`.
 */
export function usePopover() {
  const anchorRef = useRef<HTMLButtonElement>(null);
  const [open, setOpen] = useState(false);
  return {
    anchorRef,
    open,
    toggle: () => setOpen(!open),
    onClose(restoreFocus: boolean) {
      setOpen(false);
      if (restoreFocus) anchorRef.current?.focus();
    },
  };
}
