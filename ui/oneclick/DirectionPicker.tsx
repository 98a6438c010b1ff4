import { useState } from 'react';
import { usePlanPresets } from '../library/plan-presets';
import { TextLink } from '../widgets/TextLink';
import styles from './DirectionPicker.module.css';

interface DirectionPickerProps {
  heading: string;
  /** What happens without a direction. */
  freeText: string;
  genre?: string;
  value: string;
  disabled: boolean;
  onChange: (presetId: string) => void;
}

/** Which kind of story it is going to be; the book's genre comes first. */
export function DirectionPicker({
  heading,
  freeText,
  genre,
  value,
  disabled,
  onChange,
}: DirectionPickerProps) {
  const { presets } = usePlanPresets();
  const [isAll, setAll] = useState(false);
  const fitting = presets.filter(({ genres }) => genre && genres.includes(genre));
  const shown = isAll || fitting.length === 0 ? presets : fitting;
  const isFree = !presets.some(({ id }) => id === value);
  const choices = [{ id: '', title: '自由规划', summary: freeText }, ...shown];
  return (
    <section className={styles.picker}>
      <header className={styles.head}>
        <h3>{heading}</h3>
        {genre && (
          <TextLink onClick={() => setAll(!isAll)}>{isAll ? `只看「${genre}」` : '显示全部方向'}</TextLink>
        )}
      </header>
      <div className={styles.grid}>
        {choices.map(({ id, title, summary }) => (
          <button
            key={id}
            type="button"
            className={styles.choice}
            aria-pressed={id === '' ? isFree : id === value}
            disabled={disabled}
            onClick={() => onChange(id)}
          >
            <b>{title}</b>
            <span>{summary}</span>
          </button>
        ))}
      </div>
    </section>
  );
}
