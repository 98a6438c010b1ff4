import { useLayoutEffect, useRef, useState } from 'react';
import { head } from '../../common/text';
import { Button } from '../widgets/Button';
import { MarkdownView } from '../widgets/MarkdownView';
import styles from './CollapsedText.module.css';

/** Of prose, in em. */
const LINE_HEIGHT = 1.7;
/** More characters than a line can hold on any screen: the rest of a long plan is drawn when it is opened. */
const LINE_MOST = 400;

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
        <MarkdownView source={isOpen ? text : head(text, lines * LINE_MOST)} />
      </div>
      {isLong && (
        <Button size="sm" variant="ghost" aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
          {isOpen ? '收起' : '展开'}
        </Button>
      )}
    </div>
  );
}
