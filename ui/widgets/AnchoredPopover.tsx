import { type ReactNode, type RefObject, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { createPortal } from 'react-dom';
import styles from './AnchoredPopover.module.css';
import { keepTabInside, moveFocus } from './focus';
import { isEscape } from './keys';
import { type PopoverPlacement, placePopover } from './popover-place';

/** What the arrow keys reach in a popover. */
const OPTION_SELECTOR = '[role="option"]:not([aria-disabled="true"])';

interface AnchoredPopoverProps {
  anchorRef: RefObject<HTMLElement | null>;
  open: boolean;
  /** `restoreFocus`: the owner gives the focus back to the trigger. */
  onClose: (restoreFocus: boolean) => void;
  prefer?: 'down' | 'up';
  width: number;
  maxHeight?: number;
  ariaLabel: string;
  className?: string;
  children: ReactNode;
}

/**
 * A small panel at the button that shows the current choice. An element marked `data-autofocus` takes the
 * first focus, else the selected option.
 */
export const AnchoredPopover = ({ open, ...panel }: AnchoredPopoverProps) => open && <Panel {...panel} />;

function Panel({
  anchorRef,
  onClose,
  prefer = 'down',
  width,
  maxHeight = 380,
  ariaLabel,
  className = '',
  children,
}: Omit<AnchoredPopoverProps, 'open'>) {
  const panel = useRef<HTMLDivElement>(null);
  /** Measured once: what a search leaves of the list does not move the panel. */
  const natural = useRef(0);
  const [place, setPlace] = useState<PopoverPlacement | null>(null);
  const close = useRef(onClose);
  useLayoutEffect(() => {
    close.current = onClose;
  });

  useLayoutEffect(() => {
    const follow = () => {
      if (!anchorRef.current || !panel.current) return;
      natural.current ||= panel.current.offsetHeight;
      const view = { width: window.innerWidth, height: window.innerHeight };
      const height = Math.min(natural.current, maxHeight);
      setPlace(placePopover(anchorRef.current.getBoundingClientRect(), view, { width, height, prefer }));
    };
    const onScroll = (event: Event) => {
      if (!panel.current?.contains(event.target as Node)) follow();
    };
    follow();
    window.addEventListener('resize', follow);
    window.addEventListener('scroll', onScroll, true);
    return () => {
      window.removeEventListener('resize', follow);
      window.removeEventListener('scroll', onScroll, true);
    };
  }, [anchorRef, width, prefer, maxHeight]);

  useEffect(() => {
    const onPress = (event: MouseEvent) => {
      const target = event.target as Node;
      if (!panel.current?.contains(target) && !anchorRef.current?.contains(target)) close.current(false);
    };
    const onKey = (event: KeyboardEvent) => {
      if (!isEscape(event)) return;
      event.preventDefault();
      event.stopPropagation();
      close.current(true);
    };
    document.addEventListener('mousedown', onPress, true);
    document.addEventListener('keydown', onKey, true);
    return () => {
      document.removeEventListener('mousedown', onPress, true);
      document.removeEventListener('keydown', onKey, true);
    };
  }, [anchorRef]);

  const placed = place !== null;
  useLayoutEffect(() => {
    if (!placed) return;
    const find = (selector: string) => panel.current?.querySelector<HTMLElement>(selector);
    const first =
      find('[data-autofocus]') ??
      find('[role="option"][aria-selected="true"]') ??
      find(`input, ${OPTION_SELECTOR}`);
    (first ?? panel.current)?.focus({ preventScroll: true });
    first?.scrollIntoView({ block: 'nearest' });
  }, [placed]);

  const inModal = anchorRef.current?.closest('[aria-modal="true"]');
  return createPortal(
    <div
      ref={panel}
      className={`${styles.panel} ${className}`}
      role="dialog"
      aria-label={ariaLabel}
      tabIndex={-1}
      inert={!placed}
      data-placement={place?.placement}
      style={{
        width,
        zIndex: `var(${inModal ? '--z-popover-in-dialog' : '--z-popover'})`,
        ...(place
          ? {
              left: place.left,
              top: place.top,
              bottom: place.bottom,
              maxHeight: Math.min(maxHeight, place.maxHeight),
            }
          : { left: 0, top: 0, visibility: 'hidden' }),
      }}
      onClick={(event) => event.stopPropagation()}
      onKeyDown={(event) => {
        keepTabInside(event, panel.current);
        if (event.key !== 'ArrowLeft' && event.key !== 'ArrowRight') moveFocus(event, OPTION_SELECTOR);
      }}
    >
      {children}
    </div>,
    document.body,
  );
}
