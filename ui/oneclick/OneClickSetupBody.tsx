import { useState } from 'react';
import { messageOf } from '../../common/errors';
import type { BookProfile } from '../book/book-profile';
import { useBookProfile } from '../book/book-state';
import { readBookSynopsis } from '../book/book-synopsis';
import { SYNOPSIS_DRAFT_PATH } from '../book/layout';
import { WaitingForResult } from '../book/WaitingForResult';
import { PromptVariantRow, patchPromptVariants } from '../library/PromptVariantRow';
import { usePlanPresets } from '../library/plan-presets';
import { ANCHOR_SYNOPSIS_CHARS, SYNOPSIS_MAX_CHARS, SYNOPSIS_MIN_CHARS } from '../library/synopsis-prompts';
import { PROMPT_UNITS } from '../library/texts/prompt-units';
import { NOVICE_EXTRA_HINTS } from '../planning/extra-hints';
import { useApp } from '../state/app-store';
import { Button } from '../widgets/Button';
import { Checkbox } from '../widgets/Checkbox';
import { Disclosure } from '../widgets/Disclosure';
import { useDrawerConfirm } from '../widgets/Drawer';
import { TextArea } from '../widgets/TextArea';
import { DirectionPicker } from './DirectionPicker';
import { ExtraField } from './ExtraField';
import { PlanAssistant } from './PlanAssistant';
import styles from './SetupForm.module.css';
import { SynopsisPicker } from './SynopsisPicker';
import type { OneClickForm } from './use-setup-forms';
import { type SynopsisHelp, useSynopsisAssist } from './use-synopsis-assist';

/** The box takes a little more than is allowed: a text that is cut while it is pasted would be lost unseen. */
const SYNOPSIS_ROOM = SYNOPSIS_MAX_CHARS + 200;

const CHAIN =
  '锚点卡 → 定位 / 核心创意 / 世界观 → 成长阶梯（力量体系、资源、财富、社会地位、人际关系、角色、阶段对照）→ 人物 / 势力 / 大纲 / 分章 / 简介包装 → 第一章';

/** Why there are no ready-made synopses and requests to pick from. */
const NO_CANDIDATES = {
  builtin: '预设库候选（简介、要求）还没拉到：可能刚打开时没连上服务端——重开这个面板会自动重试。',
  unpublished: '服务端现在没有提供预设库候选（简介、要求）。',
};

interface OneClickSetupProps {
  form: OneClickForm;
  profile: BookProfile;
  workspaceId: string;
  bookTitle: string;
  /** Of the book's nine-step plan. */
  planStep: number;
  planTotal: number;
  /** A run is being begun. */
  disabled: boolean;
}

/** What the author decides before a whole book is planned from a synopsis. */
export function OneClickSetupBody(props: OneClickSetupProps) {
  const { form, profile, workspaceId, bookTitle, disabled } = props;
  const { draft, set } = form;
  const { genre } = profile;
  const presets = usePlanPresets();
  const help = useSynopsisAssist({
    workspaceId,
    bookTitle,
    synopsis: draft.synopsis,
    extra: draft.extra,
    setSynopsis: (synopsis) => set({ synopsis }),
  });
  return (
    <div className={styles.form}>
      {help.wait && <DraftAwaited workspaceId={workspaceId} bookTitle={bookTitle} help={help} />}
      <p className={styles.intro}>
        把你写好的简介交给云端助手，它会一次做完：<b>{CHAIN}</b>。
        做完成长阶梯会停下来等你确认；立项和第一章做完就停——之后用「逐章写作」一章一章写，或用「按批连写」点一下连写
        3–5 章（每章有闸门，一批做完就停）。
      </p>
      <SynopsisField {...props} help={help} />
      {presets.source !== 'server' && (
        <p className={styles.dim}>{NO_CANDIDATES[presets.source]}创作方向用的是内置的，不受影响。</p>
      )}
      <DirectionPicker
        heading="创作方向（决定成长阶梯里哪几条轴是主轴）"
        freeText="按简介判断哪几条轴是主轴"
        genre={genre}
        value={draft.presetId}
        disabled={disabled}
        onChange={(presetId) => set({ presetId })}
      />
      <ExtraField
        label="额外要求（可填可不填，不懂就先跳过；填了每一步都会带上）"
        placeholder="用大白话写想叮嘱助手的事；不填就按你的简介和创作方向来"
        hints={NOVICE_EXTRA_HINTS}
        genre={genre}
        value={draft.extra}
        disabled={disabled}
        onChange={(extra) => set({ extra })}
      />
      <PromptVariants workspaceId={workspaceId} disabled={disabled} />
      <ThisTime {...props} />
    </div>
  );
}

interface DraftAwaitedProps {
  workspaceId: string;
  bookTitle: string;
  help: SynopsisHelp;
}

const DraftAwaited = ({ workspaceId, bookTitle, help }: DraftAwaitedProps) => (
  <WaitingForResult
    workspaceId={workspaceId}
    record={help.wait}
    actions={
      <>
        <Button size="sm" title="现在就去看一眼草稿文件写好了没" onClick={help.checkNow}>
          立即检查
        </Button>
        <Button
          size="sm"
          variant="ghost"
          title="不再自动读回；助手那边跑完了仍可点「读回简介草稿」"
          onClick={help.stop}
        >
          不等了
        </Button>
      </>
    }
  >
    等 云端助手 写好《{bookTitle}》的简介草稿（提示词已交给它，<b>按发送</b>执行）。 写好后<b>自动读回</b>
    填进简介框，可以先去做别的。
  </WaitingForResult>
);

function SynopsisField({
  form,
  profile,
  workspaceId,
  bookTitle,
  disabled,
  help,
}: OneClickSetupProps & { help: SynopsisHelp }) {
  const { draft, set, chars } = form;
  const { synopsis } = draft;
  const ask = useDrawerConfirm();
  const [reading, setReading] = useState(false);
  const { showToast } = useApp.getState();

  async function takeSaved() {
    setReading(true);
    try {
      const { text } = await readBookSynopsis(workspaceId);
      if (text.trim() === '') return showToast('hint', '这本书还没有保存简介，请先在书架设置。');
      const isSure =
        synopsis.trim() === '' ||
        synopsis.trim() === text.trim() ||
        (await ask({
          title: '替换简介',
          message: '简介框里已有内容，使用本书保存的简介替换吗？',
          okText: '替换',
          cancelText: '先不换',
          danger: true,
        }));
      if (!isSure) return;
      set({ synopsis: text });
      showToast('ok', '已读入这本书保存的简介');
    } catch (error) {
      showToast('err', messageOf(error) || '读取简介失败');
    } finally {
      setReading(false);
    }
  }

  const isShort = chars > 0 && chars < SYNOPSIS_MIN_CHARS;
  return (
    <div className={styles.field}>
      <TextArea
        label="你的简介（必填，写好的作品简介原文，150–400 字最合适）"
        rows={7}
        maxLength={SYNOPSIS_ROOM}
        placeholder="把这本书的简介贴在这里。它是这本书最高优先级的事实源：会原样放进锚点卡，不会被改写；简介里没写的设定，助手不会凭空添加。"
        value={synopsis}
        disabled={disabled}
        onChange={(text) => set({ synopsis: text })}
      />
      <p className={styles.counter} data-off={isShort || chars > SYNOPSIS_MAX_CHARS || undefined}>
        {chars} / {SYNOPSIS_MAX_CHARS} 字{isShort && `（至少 ${SYNOPSIS_MIN_CHARS} 字）`}
        {chars > ANCHOR_SYNOPSIS_CHARS &&
          ` · 锚点卡的「简介」栏只放前 ${ANCHOR_SYNOPSIS_CHARS} 字，完整原文另存一份`}
      </p>
      {isShort && (
        <p className={styles.dim}>
          只有一句想法？把它写进下面的「额外要求」，这里留空，就可以让云端助手照着它写出简介。
        </p>
      )}
      <SynopsisPicker
        header="挑一份简介草稿——填进去以后改成你自己的书（简介是一键成书的起点）"
        advice="——改成你自己的故事就会好用"
        genre={profile.genre}
        value={synopsis}
        disabled={disabled}
        onChange={(text) => set({ synopsis: text })}
      />
      <div className={styles.row}>
        <Button size="sm" disabled={disabled || reading} onClick={takeSaved}>
          {reading ? '读取中…' : '使用已保存的书籍简介'}
        </Button>
        <span className={styles.dim}>开始一键成书时，这里填写的简介会保存为本书简介。</span>
      </div>
      {chars === 0 && (
        <div className={styles.help}>
          <p>还没想好写什么？可以去「素材工坊 → 选题雷达」先做一轮市场调研，自己定方向；</p>
          <p>
            或者直接交给云端助手——它会按下面「创作方向」「额外要求」里已填的内容（没填就自己判断）原创一个选题，把简介草稿写进《
            {bookTitle}》的 <code>{SYNOPSIS_DRAFT_PATH}</code>，发给它、它写好后这里会<b>自动读回</b>
            （也可以点「读回简介草稿」手动捡）核对后使用。
          </p>
          <div className={styles.row}>
            <Button
              size="sm"
              disabled={disabled}
              onClick={() => void help.handOff().catch(useApp.getState().handleError)}
            >
              交给云端助手选题并写简介
            </Button>
            <Button
              size="sm"
              variant="ghost"
              disabled={disabled || help.reading}
              onClick={() => void help.readBack()}
            >
              {help.reading ? '读取中…' : '读回简介草稿'}
            </Button>
          </div>
        </div>
      )}
    </div>
  );
}

function PromptVariants({ workspaceId, disabled }: { workspaceId: string; disabled: boolean }) {
  const [{ promptVariants }, saveProfile] = useBookProfile(workspaceId);
  return (
    <Disclosure summary="提示词方案（各步骤用库里的哪个提示词变体；不选 = 标准版内置）">
      {PROMPT_UNITS.filter(({ selectable }) => selectable).map((unit) => (
        <PromptVariantRow
          key={unit.key}
          unit={unit}
          value={promptVariants?.[unit.key]}
          disabled={disabled}
          onChange={(id) =>
            saveProfile({ promptVariants: patchPromptVariants(promptVariants, unit.key, id) })
          }
        />
      ))}
      <p className={styles.dim}>
        这里列的是一键成书会用到的提示词单元；变体由云端下发的提示词库发布，选错了随时可以改回「标准版」。
      </p>
    </Disclosure>
  );
}

/** About how many rounds the assistant will take. */
function roundsOf(
  planStep: number,
  planTotal: number,
  { hookPlan, restartPlan }: { readonly hookPlan: boolean; readonly restartPlan: boolean },
): number {
  const total = planTotal || 9;
  const isComplete = planStep >= total;
  if (isComplete && !restartPlan) return 0;
  return 2 + (isComplete ? total : total - planStep) + (hookPlan ? 1 : 0);
}

function planText(planStep: number, total: number): string {
  if (planStep >= total) return '';
  return planStep > 0 ? `这本书的规划已做到第 ${planStep} / ${total} 步，会接着往下做。` : '从头开始。';
}

function ThisTime({ form, profile, workspaceId, planStep, planTotal, disabled }: OneClickSetupProps) {
  const { draft, set, restartPlan, setRestartPlan } = form;
  const { targetChapters, targetWords } = profile;
  const total = planTotal || 9;
  const rounds = roundsOf(planStep, planTotal, { hookPlan: draft.hookPlan, restartPlan });
  const length = targetChapters ? `${targetChapters} 章` : '没设（阶段总表只会给前半程写范围）';
  const words = targetWords ? ` · 单章约 ${targetWords} 字` : '';
  return (
    <section className={styles.part}>
      <h3>这一次会怎么跑</h3>
      <Checkbox checked={draft.reviewGate} disabled={disabled} onChange={(reviewGate) => set({ reviewGate })}>
        做完成长阶梯后停下来让我确认（推荐——后面所有步骤都建立在它上面，这里纠错最便宜）
      </Checkbox>
      <Checkbox checked={draft.hookPlan} disabled={disabled} onChange={(hookPlan) => set({ hookPlan })}>
        立项做完后，让助手顺手排一张「伏笔与爽点计划」（哪一章埋什么伏笔、哪一章收、哪几章给读者爽）。排好直接存进伏笔台账，写作时照它提醒。多用
        1 轮助手执行；不勾也行——做完后可以点「现在排」，或随时在「伏笔台账 → 开写计划」里排（自己填 /
        让助手排都可以）
      </Checkbox>
      {planStep >= total && (
        <Checkbox checked={restartPlan} disabled={disabled} onChange={setRestartPlan}>
          这本书的九步规划已经走完了：另起一份新的规划（旧记录保留，不会删除）
        </Checkbox>
      )}
      <PlanAssistant
        workspaceId={workspaceId}
        presetId={draft.presetId}
        onPresetChange={(presetId) => set({ presetId })}
        note="每一轮都用它（这是本书「立项规划」的助手，和「助手分工」是同一份设置）。跑起来以后也能在这里换，下一轮起生效。"
        disabled={disabled}
      />
      <ul className={styles.facts}>
        <li>
          计划篇幅：{length}
          {words}（在「我的书」里改）
        </li>
        <li>
          {planText(planStep, total)}
          {rounds > 0 && `预计约 ${rounds} 轮助手执行，每轮几分钟。`}
        </li>
        <li>
          <b>用量比逐步模式大</b>
          ：连续多轮长输出。每一步的产物都会保存，随时可以暂停；中途出错会停下并写明原因，「继续」只重做没做完的那一步。
        </li>
      </ul>
    </section>
  );
}
