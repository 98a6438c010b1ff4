import { toast } from '../state/app-store';
import { PresetTextPicker } from '../widgets/PresetTextPicker';
import { usePlanPresets } from './plan-presets';
import { extrasFor } from './preset-library';

interface ExtraPickerProps {
  genre: string | undefined;
  scope: Parameters<typeof extrasFor>[2];
  disabled: boolean;
  onAdd: (text: string) => void;
}

/** Wishes from the library, which come after what the author asks for already. */
export const ExtraPicker = ({ genre, scope, disabled, onAdd }: ExtraPickerProps) => (
  <PresetTextPicker
    items={extrasFor(usePlanPresets(), genre, scope)}
    label="常用要求"
    header="点一条追加到「额外要求」——不会覆盖你已经写的，可多选几条"
    disabled={disabled}
    onPick={({ text }) => {
      onAdd(text);
      toast('ok', '已追加这条要求');
    }}
  />
);
