import { usePlanPresets } from '../library/plan-presets';
import { Chip, ChipGroup } from '../shell/Chip';
import type { BookChannel } from './blueprint';
import screen from './Screen.module.css';

interface ChoiceProps<Value> {
  label: string;
  value: Value;
  disabled: boolean;
  /** With what was clicked, also when it is chosen already. */
  onPick: (value: Value) => void;
}

export function GenreChoice({ label, value, disabled, onPick }: ChoiceProps<string>) {
  const { genres } = usePlanPresets();
  return (
    <div className={screen.part}>
      <b className={screen.label}>{label}</b>
      <ChipGroup label={label}>
        {genres.map(({ name }) => (
          <Chip key={name} pressed={name === value} disabled={disabled} onClick={() => onPick(name)}>
            {name}
          </Chip>
        ))}
      </ChipGroup>
    </div>
  );
}

export const ChannelChoice = ({ label, value, disabled, onPick }: ChoiceProps<BookChannel>) => (
  <div className={screen.part}>
    <b className={screen.label}>{label}</b>
    <ChipGroup label={label}>
      {(['男频', '女频'] as const).map((channel) => (
        <Chip key={channel} pressed={channel === value} disabled={disabled} onClick={() => onPick(channel)}>
          {channel}
        </Chip>
      ))}
    </ChipGroup>
  </div>
);
