import {
  cloneElement,
  type HTMLAttributes,
  type ReactElement,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { createPortal } from 'react-dom';
import { placeInside } from './popover-place';
import styles from './Tooltip.module.css';

/** Long enough that a pointer on its way elsewhere raises nothing. */
const DELAY_MS = 400;
const GAP = 6;

interface TooltipProps {
  text: string;
  /** One element that takes pointer and focus handlers. */
  children: ReactElement<HTMLAttributes<HTMLElement>>;
}

/** Names what has no words, on hover and on keyboard focus. Where there are words already, `title` is enough. */
export function Tooltip({ text, children }: TooltipProps) {
  const [anchor, setAnchor] = useState<DOMRect | null>(null);
  const timer = useRef(0);
  const bubble = useRef<HTMLDivElement>(null);

  const hide = () => {
    window.clearTimeout(timer.current);
    setAnchor(null);
  };
  useEffect(() => () => window.clearTimeout(timer.current), []);

  useLayoutEffect(() => {
    const box = bubble.current;
    if (!anchor || !box) return;
    const { width, height } = box.getBoundingClientRect();
    const left = anchor.left + (anchor.width - width) / 2;
    const below = anchor.bottom + GAP;
    const top = below + height + GAP <= window.innerHeight ? below : anchor.top - GAP - height;
    box.style.left = `${placeInside(left, width, window.innerWidth, GAP)}px`;
    box.style.top = `${top}px`;
  }, [anchor]);

  const own = children.props;
  return (
    <>
      {cloneElement(children, {
        onPointerEnter: (event) => {
          own.onPointerEnter?.(event);
          const target = event.currentTarget;
          window.clearTimeout(timer.current);
          timer.current = window.setTimeout(() => setAnchor(target.getBoundingClientRect()), DELAY_MS);
        },
        onPointerLeave: (event) => {
          own.onPointerLeave?.(event);
          hide();
        },
        onPointerDown: (event) => {
          own.onPointerDown?.(event);
          hide();
        },
        onFocus: (event) => {
          own.onFocus?.(event);
          if (event.target.matches(':focus-visible')) setAnchor(event.target.getBoundingClientRect());
        },
        onBlur: (event) => {
          own.onBlur?.(event);
          hide();
        },
        onKeyDown: (event) => {
          own.onKeyDown?.(event);
          hide();
        },
      })}
      {anchor &&
        createPortal(
          <div ref={bubble} className={styles.tooltip} role="tooltip">
            {text}
          </div>,
          document.body,
        )}
    </>
  );
}
