import { useId, useState } from 'react';
import { type PlanPresetChoice, usePlanPresets } from '../library/plan-presets';
import { ideasFor, type PresetSeed } from '../library/preset-library';
import { PLAN_PRESET_SOURCES } from '../library/texts/plan-presets';
import { toast } from '../state/app-store';
import { Disclosure } from '../widgets/Disclosure';
import { useDrawerConfirm } from '../widgets/Drawer';
import { PresetTextPicker } from '../widgets/PresetTextPicker';
import { SelectPopover } from '../widgets/SelectPopover';
import { TextArea } from '../widgets/TextArea';
import styles from './PlanPresetPicker.module.css';

interface PlanPresetPickerProps {
  /** Of the book. */
  genre?: string;
  choice: PlanPresetChoice;
  disabled?: boolean;
  onChange: (choice: PlanPresetChoice) => void;
}

/** Which way a long book goes: a ready-made direction or the author's own, and an idea to begin with. */
export function PlanPresetPicker({ genre, choice, disabled, onChange }: PlanPresetPickerProps) {
  const { source, presets, ...library } = usePlanPresets();
  const genres = [...new Set(presets.flatMap((preset) => preset.genres))];
  const [filter, setFilter] = useState(() => (genre && genres.includes(genre) ? genre : ''));
  const ask = useDrawerConfirm();
  const label = useId();
  const selected = presets.find(({ id }) => id === choice.presetId);
  const visible = presets.filter((preset) => !filter || preset.genres.includes(filter));
  const ideas = ideasFor({ source, presets, ...library }, genre ?? filter);

  async function pickIdea({ title, text }: PresetSeed) {
    const own = choice.idea.trim();
    if (own && own !== text.trim()) {
      const isSure = await ask({
        title: '替换「我的故事想法」',
        message: '这里已经写过内容了。用选中的故事点子替换吗？',
        okText: '替换',
        cancelText: '先不换',
        danger: true,
      });
      if (!isSure) return;
    }
    onChange({ ...choice, idea: text });
    toast('ok', `已填入「${title}」——这就是个起点，直接改成你自己的故事`);
  }
  const card = (id: string, title: string, summary: string, isPressed: boolean) => (
    <button
      key={id}
      type="button"
      className={styles.card}
      aria-pressed={isPressed}
      disabled={disabled}
      onClick={() => onChange({ ...choice, presetId: id })}
    >
      <b>{title}</b>
      <span>{summary}</span>
    </button>
  );

  return (
    <section className={styles.picker} aria-labelledby={label}>
      <header>
        <h3 id={label}>先选一个创作方向</h3>
        <span className={styles.genre}>题材</span>
        <SelectPopover
          label="筛选题材"
          width={200}
          disabled={disabled}
          value={filter}
          options={[
            { value: '', label: '全部方向' },
            ...genres.map((name) => ({ value: name, label: name })),
          ]}
          onChange={setFilter}
        />
      </header>
      <p className={styles.dim}>
        {source === 'server'
          ? '方向与候选内容来自服务端预设库，管理端随时更新。'
          : '根据你的 CorvelAI 知识资料整理。'}
        选方向就能带入本步要求，也可以自由规划。
      </p>
      <div className={styles.cards}>
        {card('', '自由规划', '使用通用提示词，按你自己的想法走', !selected)}
        {visible.map(({ id, title, summary }) => card(id, title, summary, id === selected?.id))}
      </div>
      {selected && (
        <div className={styles.selected}>
          <p>
            <b>已选：{selected.title}</b>
          </p>
          <p>{selected.promise}</p>
          <Disclosure summary="查看预设要求与知识来源">
            <ul className={styles.requirements}>
              {selected.requirements.map((requirement) => (
                <li key={requirement}>{requirement}</li>
              ))}
            </ul>
            <p>方法：{selected.methods}。</p>
            <p className={styles.dim}>
              题材来源：{PLAN_PRESET_SOURCES[selected.id]?.split('/').at(-1) ?? '服务端预设库'}
              ；通用方法来自知识梳理中的选题、雪花法、因果、人物和情绪方法卡。预设是整理后的长篇用法，可通过下方「额外要求」调整。
            </p>
          </Disclosure>
        </div>
      )}
      <TextArea
        label="我的故事想法（可选，会沿用到后续步骤）"
        placeholder="写下已有的主角、困境或一个核心点子；还没想好就往下挑一条现成的点子起步"
        rows={2}
        disabled={disabled}
        value={choice.idea}
        onChange={(idea) => onChange({ ...choice, idea })}
      />
      {ideas.length > 0 && (
        <div>
          <PresetTextPicker
            items={ideas.map((idea) => ({ ...idea, group: idea.genres[0] }))}
            label="故事点子"
            header="挑一个故事点子——填进去以后随便改，也可以只当参考"
            disabled={disabled}
            onPick={(idea) => void pickIdea(idea)}
          />
        </div>
      )}
    </section>
  );
}
