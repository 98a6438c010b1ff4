import { useState } from 'react';
import { Chip, ChipGroup } from '../widgets/Chip';
import { isEnterSubmit } from '../widgets/keys';
import { Labelled } from '../widgets/Labelled';
import { TextField } from '../widgets/TextField';
import { bookLength, LENGTH_NOTE, LENGTH_PRESETS, MAX_WAN_CHARS } from './blueprint';
import { isWhole } from './checks';
import screen from './Screen.module.css';
import styles from './TargetLength.module.css';

interface TargetLengthProps {
  /** In units of 10,000 characters. */
  wanChars: number;
  /** Why the typed length is refused: until it is mended, nothing goes on with another one. */
  error: string;
  onError: (error: string) => void;
  onChange: (wanChars: number) => void;
  disabled?: boolean;
}

export function TargetLength({ wanChars, error, onError, onChange, disabled }: TargetLengthProps) {
  /** As typed; null while a preset is chosen. */
  const [custom, setCustom] = useState<string | null>(null);
  const { chapters, volumes } = bookLength(wanChars);
  const isPreset = LENGTH_PRESETS.includes(wanChars);

  const choose = (length: number) => {
    setCustom(null);
    onError('');
    onChange(length);
  };
  const commit = () => {
    const typed = custom?.trim() ? Number(custom) : Number.NaN;
    const isSound = isWhole(typed, 1, MAX_WAN_CHARS);
    onError(isSound ? '' : '填 1 到 1000 之间的整数');
    if (isSound) onChange(typed);
  };
  return (
    <Labelled label="目标篇幅">
      <ChipGroup label="目标篇幅">
        {LENGTH_PRESETS.map((length) => (
          <Chip
            key={length}
            pressed={custom === null && wanChars === length}
            disabled={disabled}
            onClick={() => choose(length)}
          >
            {length}万
          </Chip>
        ))}
        <Chip
          pressed={custom !== null || !isPreset}
          disabled={disabled}
          onClick={() => setCustom(String(wanChars))}
        >
          自定义{!isPreset && ` · ${wanChars}万`}
        </Chip>
      </ChipGroup>
      {custom !== null && (
        <TextField
          label="自定义篇幅（万字）"
          type="number"
          min={1}
          max={MAX_WAN_CHARS}
          className={styles.length}
          error={error}
          disabled={disabled}
          value={custom}
          onChange={setCustom}
          onBlur={commit}
          onKeyDown={(event) => {
            if (isEnterSubmit(event)) commit();
          }}
        />
      )}
      <p className={screen.note}>
        ≈ {chapters} 章 · {volumes} 卷{LENGTH_NOTE}
      </p>
    </Labelled>
  );
}
