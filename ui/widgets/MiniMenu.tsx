import { type ReactNode, useRef, useState } from 'react';
import { Menu, type MenuItem } from './Menu';
import styles from './MiniMenu.module.css';

interface MiniMenuProps {
  /** What the button shows: text or icons. */
  label: ReactNode;
  /** Tooltip of the button, and its name where it shows no text. */
  title: string;
  /** Stands above the items. */
  head?: string;
  items: readonly MenuItem[];
  /** The menu's least width in pixels. */
  width?: number;
  className?: string;
}

/** The secondary actions of a page header behind one button. */
export function MiniMenu({ label, title, head, items, width = 188, className = '' }: MiniMenuProps) {
  const [corner, setCorner] = useState<{ x: number; y: number } | null>(null);
  const button = useRef<HTMLButtonElement>(null);
  const open = () => {
    const { right, bottom } = button.current!.getBoundingClientRect();
    setCorner({ x: right, y: bottom + 6 });
  };
  return (
    <>
      <button
        ref={button}
        type="button"
        className={`${styles.button} ${className}`}
        title={title}
        aria-haspopup="menu"
        aria-expanded={corner !== null}
        onClick={open}
      >
        {label}
      </button>
      {corner && (
        <Menu
          label={title}
          head={head}
          items={items}
          at={corner}
          align="right"
          minWidth={width}
          onClose={() => setCorner(null)}
        />
      )}
    </>
  );
}
