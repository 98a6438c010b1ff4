import { type CSSProperties, type ReactNode, useState } from 'react';
import styles from './ClampText.module.css';

interface ClampTextProps {
  text: string | null | undefined;
  maxLines: number;
  /** Decides when given; else the toggle does. */
  expanded?: boolean;
  /** Marks the toggle, so that the focus can find it again. */
  expandId?: string;
  onExpand?: () => void;
  before?: ReactNode;
  after?: ReactNode;
  className?: string;
  style?: CSSProperties;
}

const CHARS_PER_LINE = 48;

const isLongText = (text: string, maxLines: number): boolean =>
  text.length > maxLines * CHARS_PER_LINE || text.split('\n').length > maxLines;

/** A text cut to so many lines, with a way to the rest. */
export function ClampText({
  text,
  maxLines,
  expanded,
  expandId,
  onExpand,
  before,
  after,
  className = '',
  style,
}: ClampTextProps) {
  const [opened, setOpened] = useState(false);
  const whole = text ?? '';
  const long = isLongText(whole, maxLines);
  const open = expanded ?? opened;
  return (
    <div className={className} style={style}>
      <div
        className={`${styles.text} ${long && !open ? styles.cut : ''}`}
        style={{ WebkitLineClamp: long && !open ? maxLines : undefined }}
      >
        {before}
        {whole}
        {after}
      </div>
      {long && expanded !== true && (
        <button
          type="button"
          className={styles.toggle}
          data-expand-id={expandId}
          aria-expanded={open}
          onClick={(event) => {
            event.stopPropagation();
            if (onExpand) onExpand();
            else setOpened(!opened);
          }}
        >
          {open ? '收起' : `展开全文（${whole.length} 字）`}
        </button>
      )}
    </div>
  );
}
