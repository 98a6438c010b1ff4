import { TextField } from '../widgets/TextField';
import styles from './BookTool.module.css';
import type { useChapterRange } from './chapter-range';

interface ChapterRangeFieldsProps {
  range: ReturnType<typeof useChapterRange>;
  disabled: boolean;
}

export function ChapterRangeFields({ range, disabled }: ChapterRangeFieldsProps) {
  const { typed, setTyped, whole } = range;
  const limits = { type: 'number', min: whole.from, max: whole.to, disabled };
  return (
    <div className={styles.range}>
      <TextField
        label="从第几章"
        {...limits}
        value={typed.from}
        onChange={(from) => setTyped({ ...typed, from })}
      />
      <TextField
        label="到第几章"
        {...limits}
        value={typed.to}
        onChange={(to) => setTyped({ ...typed, to })}
      />
    </div>
  );
}
