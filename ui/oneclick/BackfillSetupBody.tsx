import type { BookProfile } from '../book/book-profile';
import type { BookStats } from '../book/book-stats';
import { isUnread } from '../book/known-stats';
import { SYNOPSIS_MAX_CHARS } from '../library/synopsis-prompts';
import { Seg } from '../widgets/Seg';
import { TextArea } from '../widgets/TextArea';
import { BACKFILL_TAIL_OPTIONS } from './backfill';
import { DirectionPicker } from './DirectionPicker';
import { ExtraField } from './ExtraField';
import { PlanAssistant } from './PlanAssistant';
import styles from './SetupForm.module.css';
import { SynopsisPicker } from './SynopsisPicker';
import type { BackfillForm } from './use-setup-forms';

interface BackfillSetupProps {
  form: BackfillForm;
  profile: BookProfile;
  workspaceId: string;
  stats: BookStats | null;
  /** A run is being begun. */
  disabled: boolean;
}

const TAILS = BACKFILL_TAIL_OPTIONS.map((tail) => ({
  value: tail as number,
  label: tail === 0 ? '只补阶梯' : `最近 ${tail} 章`,
}));

function materialsText({ chapters, settledCount, canonCount, anchor }: BookStats): string {
  const parts = [`正文 ${chapters} 章`, `已结算 ${settledCount} 章`, `设定集 ${canonCount} 条`];
  const card = `锚点卡 ${anchor.has ? '有' : '无'}`;
  return `：${[...parts, card].join(' · ')}。助手只读取这些材料反推阶梯，不改正文。`;
}

/** What the author decides before a growth ladder is derived from what the book already has. */
export function BackfillSetupBody({ form, profile, workspaceId, stats, disabled }: BackfillSetupProps) {
  const { draft, set } = form;
  const { genre } = profile;
  const setSynopsis = (synopsis: string) => set({ synopsis });
  return (
    <div className={styles.form}>
      <p className={styles.intro}>
        <b>本书已有材料</b>
        {stats && materialsText(stats)}
        {!stats && (isUnread(workspaceId) ? '：暂时读不到，联网后再开始。' : '：正在读取这本书的材料…')}
      </p>
      <div className={styles.field}>
        <TextArea
          label="简介（可选）"
          rows={5}
          maxLength={SYNOPSIS_MAX_CHARS + 200}
          placeholder="不填就由助手从已有设定与前几章归纳，确认页上你来把关。"
          value={draft.synopsis}
          disabled={disabled}
          onChange={setSynopsis}
        />
        <SynopsisPicker
          header="挑一份简介草稿——填进去以后改成这本书自己的"
          genre={genre}
          value={draft.synopsis}
          disabled={disabled}
          onChange={setSynopsis}
        />
      </div>
      <DirectionPicker
        heading="创作方向"
        freeText="按已有材料判断主轴"
        genre={genre}
        value={draft.presetId}
        disabled={disabled}
        onChange={(presetId) => set({ presetId })}
      />
      <section className={styles.part}>
        <h3>补最近几章的成长记录</h3>
        <Seg
          label="补录章数"
          value={draft.tail}
          options={TAILS}
          disabled={disabled}
          onChange={(tail) => set({ tail })}
        />
        <p className={styles.dim}>
          只补最近几章：二期读取的只有各轴最近一次的位置和最近几章的突破，更早的历史用不上。
        </p>
      </section>
      <ExtraField
        label="额外要求（可选）"
        placeholder="例如：阶段总表从第 001 章连续对应到已写章节。"
        genre={genre}
        value={draft.extra}
        disabled={disabled}
        onChange={(extra) => set({ extra })}
      />
      <ul className={styles.facts}>
        <li>预计约 {draft.tail === 0 ? 2 : 3} 轮助手执行；每轮完成后会保存产物，可暂停。</li>
        <li>确认前不会写章节摘要；确认后只更新已选摘要中的「## 成长」段。</li>
      </ul>
      <PlanAssistant
        workspaceId={workspaceId}
        presetId={draft.presetId}
        onPresetChange={(presetId) => set({ presetId })}
        note="每一轮都用它（这是本书「立项规划」的助手，和「助手分工」是同一份设置）。"
        disabled={disabled}
      />
    </div>
  );
}
