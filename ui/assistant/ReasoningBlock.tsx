import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import { IconChevronRight } from '../widgets/icons';
import { thinkLabel } from './live-texts';
import styles from './ReasoningBlock.module.css';

interface ReasoningBlockProps {
  text: string;
  thinking?: boolean;
  /** How long it has thought. */
  ms: number;
}

/** What the assistant thought: open while it thinks, then folded, unless the reader decides otherwise. */
export function ReasoningBlock({ text, thinking = false, ms }: ReasoningBlockProps) {
  const [open, setOpen] = useState(thinking);
  const touched = useRef(false);
  const body = useRef<HTMLDivElement>(null);

  useEffect(() => {
    if (!thinking && !touched.current) setOpen(false);
  }, [thinking]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each further text moves the end.
  useLayoutEffect(() => {
    if (open && thinking) body.current?.scrollTo({ top: body.current.scrollHeight });
  }, [open, thinking, text]);

  return (
    <div className={styles.reasoning}>
      <button
        type="button"
        className={styles.head}
        aria-expanded={open}
        onClick={() => {
          touched.current = true;
          setOpen(!open);
        }}
      >
        <IconChevronRight size={13} />
        {thinking ? (
          <>
            正在思考
            <span className={styles.dots} aria-hidden>
              <i />
              <i />
              <i />
            </span>
          </>
        ) : (
          `思考 · ${thinkLabel(ms)}`
        )}
      </button>
      {open && (
        <div ref={body} className={styles.body}>
          {text || '（没有可显示的思考内容）'}
        </div>
      )}
    </div>
  );
}
