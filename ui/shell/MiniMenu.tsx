import { type ReactNode, useEffect, useRef, useState } from 'react';
import { createPortal } from 'react-dom';
import { moveFocus } from './focus';
import styles from './MiniMenu.module.css';

export interface MiniMenuItem {
  /** Unique within its menu. */
  readonly label: string;
  readonly hint?: string;
  readonly disabled?: boolean;
  readonly danger?: boolean;
  readonly onClick: () => void;
}

interface MiniMenuProps {
  /** What the button shows: text or icons. */
  label: ReactNode;
  /** Tooltip of the button. */
  title: string;
  items: readonly MiniMenuItem[];
  /** The menu's least width in pixels. */
  width?: number;
}

const ITEM = '[role="menuitem"]:not(:disabled)';

/** The secondary actions of a page header behind one button. */
export function MiniMenu({ label, title, items, width = 188 }: MiniMenuProps) {
  const [place, setPlace] = useState<{ top: number; right: number } | null>(null);
  const button = useRef<HTMLButtonElement>(null);
  const menu = useRef<HTMLDivElement>(null);
  const open = place !== null;

  const toggle = () => {
    const box = button.current!.getBoundingClientRect();
    setPlace(open ? null : { top: box.bottom + 6, right: Math.max(8, window.innerWidth - box.right) });
  };
  const close = () => {
    setPlace(null);
    button.current?.focus();
  };
  useEffect(() => {
    if (open) (menu.current?.querySelector<HTMLElement>(ITEM) ?? menu.current)?.focus();
  }, [open]);

  return (
    <>
      <button
        ref={button}
        type="button"
        className={styles.button}
        title={title}
        aria-label={typeof label === 'string' ? undefined : title}
        aria-haspopup="menu"
        aria-expanded={open}
        onClick={toggle}
      >
        {label}
      </button>
      {place &&
        createPortal(
          // biome-ignore lint/a11y/noStaticElementInteractions: a pointer's way out; Escape is the keyboard's.
          // biome-ignore lint/a11y/useKeyWithClickEvents: as above.
          <div
            className={styles.cover}
            onClick={(event) => {
              event.stopPropagation();
              if (event.target === event.currentTarget) close();
            }}
            onContextMenu={(event) => {
              event.preventDefault();
              close();
            }}
          >
            <div
              ref={menu}
              role="menu"
              tabIndex={-1}
              aria-label={title}
              className={styles.menu}
              style={{ ...place, minWidth: width, maxHeight: `calc(100vh - ${place.top + 8}px)` }}
              onKeyDown={(event) => {
                moveFocus(event, ITEM);
                if (event.key !== 'Escape' && event.key !== 'Tab') return;
                event.preventDefault();
                event.stopPropagation();
                close();
              }}
            >
              {items.map((item) => (
                <button
                  key={item.label}
                  type="button"
                  role="menuitem"
                  tabIndex={-1}
                  disabled={item.disabled}
                  className={`${styles.item} ${item.danger ? styles.danger : ''}`}
                  onClick={() => {
                    close();
                    item.onClick();
                  }}
                >
                  {item.label}
                  {item.hint && <span className={styles.hint}>{item.hint}</span>}
                </button>
              ))}
            </div>
          </div>,
          document.body,
        )}
    </>
  );
}
