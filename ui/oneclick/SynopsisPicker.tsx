import { usePlanPresets } from '../library/plan-presets';
import { synopsesFor } from '../library/preset-library';
import { toast } from '../state/app-store';
import { useDrawerConfirm } from '../widgets/Drawer';
import { PresetTextPicker } from '../widgets/PresetTextPicker';

interface SynopsisPickerProps {
  header: string;
  /** Said after the title of the text that was filled in. */
  advice?: string;
  genre?: string;
  value: string;
  disabled: boolean;
  onChange: (synopsis: string) => void;
}

/** Ready-made synopses to begin with. */
export function SynopsisPicker({
  header,
  advice = '',
  genre,
  value,
  disabled,
  onChange,
}: SynopsisPickerProps) {
  const ask = useDrawerConfirm();
  const synopses = synopsesFor(usePlanPresets(), genre);
  async function pick({ title, text }: { title: string; text: string }) {
    const isSure =
      value.trim() === '' ||
      value.trim() === text.trim() ||
      (await ask({
        title: '替换简介',
        message: '简介里已经写过内容了。用选中的简介草稿替换吗？（替换后还能再改）',
        okText: '替换',
        cancelText: '先不换',
        danger: true,
      }));
    if (!isSure) return;
    onChange(text);
    toast('ok', `已填入「${title}」${advice}`);
  }
  return (
    <PresetTextPicker
      items={synopses.map((seed) => ({ ...seed, group: seed.genres[0] }))}
      label="简介草稿"
      header={header}
      disabled={disabled}
      onPick={pick}
    />
  );
}
