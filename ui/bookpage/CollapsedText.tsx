import { useLayoutEffect, useRef, useState } from 'react';
import { Button } from '../widgets/Button';
import { MarkdownView } from '../widgets/MarkdownView';
import styles from './CollapsedText.module.css';

/** Of prose, in em. */
const LINE_HEIGHT = 1.7;

interface CollapsedTextProps {
  text: string;
  /** What is longer can be opened. */
  lines: number;
}

/** A Markdown text of which only the beginning is shown at first. */
export function CollapsedText({ text, lines }: CollapsedTextProps) {
  const box = useRef<HTMLDivElement>(null);
  const [isOpen, setOpen] = useState(false);
  const [isLong, setLong] = useState(false);

  // biome-ignore lint/correctness/useExhaustiveDependencies: another text is another height in the same box.
  useLayoutEffect(() => {
    const element = box.current!;
    const measure = () => {
      const room = Number.parseFloat(getComputedStyle(element).fontSize) * LINE_HEIGHT * lines;
      setLong(element.scrollHeight > room + 1);
    };
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(element);
    return () => observer.disconnect();
  }, [text, lines]);

  const isCut = isLong && !isOpen;
  return (
    <div>
      <div
        ref={box}
        className={styles.text}
        data-cut={isCut || undefined}
        style={isOpen ? undefined : { maxHeight: `${LINE_HEIGHT * lines}em` }}
      >
        <MarkdownView source={text} />
      </div>
      {isLong && (
        <Button size="sm" variant="ghost" aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
          {isOpen ? '收起' : '展开'}
        </Button>
      )}
    </div>
  );
}
