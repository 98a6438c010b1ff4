import { usePlanPresets } from '../library/plan-presets';
import { Chip, ChipGroup } from '../widgets/Chip';
import { Labelled } from '../widgets/Labelled';
import type { BookChannel } from './blueprint';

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
    <Labelled label={label}>
      <ChipGroup label={label}>
        {genres.map(({ name }) => (
          <Chip key={name} pressed={name === value} disabled={disabled} onClick={() => onPick(name)}>
            {name}
          </Chip>
        ))}
      </ChipGroup>
    </Labelled>
  );
}

export const ChannelChoice = ({ label, value, disabled, onPick }: ChoiceProps<BookChannel>) => (
  <Labelled label={label}>
    <ChipGroup label={label}>
      {(['男频', '女频'] as const).map((channel) => (
        <Chip key={channel} pressed={channel === value} disabled={disabled} onClick={() => onPick(channel)}>
          {channel}
        </Chip>
      ))}
    </ChipGroup>
  </Labelled>
);
