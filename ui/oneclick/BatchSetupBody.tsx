import { BATCH_SIZES } from '../../common/jobs/marker';
import type { BookProfile } from '../book/book-profile';
import type { BookStats } from '../book/book-stats';
import { isUnread } from '../book/known-stats';
import { AutoSkillsToggle } from '../library/AutoSkillsToggle';
import { GenreRulesToggle } from '../library/GenreRulesToggle';
import { Chip, ChipGroup } from '../widgets/Chip';
import { Note } from '../widgets/Note';
import { BatchStageModels } from './BatchStageModels';
import { type BatchForm, planEndWithin, useOutdatedSettlements } from './batch-form';
import { ProseSkillNote } from './ProseSkillNote';
import type { BatchPlan } from './run-jobs';
import { lastOf } from './run-model';
import styles from './SetupForm.module.css';
import { NOTHING_WRITTEN } from './starters';

interface BatchSetupProps {
  form: BatchForm;
  /** What the batch would write; null while that is not known. */
  plan: BatchPlan | null;
  profile: BookProfile;
  workspaceId: string;
  stats: BookStats | null;
  /** A run is being begun. */
  disabled: boolean;
}

/** What the author decides before the next chapters are written. */
export function BatchSetupBody({ form, plan, profile, workspaceId, stats, disabled }: BatchSetupProps) {
  const earlier = stats?.unsettled.filter((chapter) => chapter !== stats.currentChapter) ?? [];
  const outdated = useOutdatedSettlements(workspaceId, earlier, (stats?.currentChapter ?? 0) + 1);
  const unsettled = earlier.filter((chapter) => !outdated.includes(chapter));
  return (
    <div className={styles.form}>
      {stats ? (
        <ThisBatch plan={plan} horizon={stats.horizon} />
      ) : (
        <p className={styles.dim}>
          {isUnread(workspaceId) ? '这本书的章节暂时读不到，联网后再开始。' : '正在读这本书的章节……'}
        </p>
      )}
      <div className={styles.row}>
        <span>每批几章</span>
        <ChipGroup label="每批几章">
          {BATCH_SIZES.map((size) => (
            <Chip
              key={size}
              pressed={size === form.count}
              disabled={disabled}
              onClick={() => form.setCount(size)}
            >
              {size} 章
            </Chip>
          ))}
        </ChipGroup>
      </div>
      <Explanation plan={plan} />
      {outdated.length > 0 && (
        <Note>
          第 {outdated.join('、')} 章结算后又改过正文：连写会停下来等它。先去「章节结算」重新结算，再开始。
        </Note>
      )}
      {unsettled.length > 0 && (
        <p className={styles.dim}>
          第 {unsettled.slice(0, 5).join('、')} 章{unsettled.length > 5 && ' 等'}
          也还没结算：这次不会处理，后面章节的前情会少它们。可以先去「章节结算」补上。
        </p>
      )}
      <BatchStageModels workspaceId={workspaceId} disabled={disabled} />
      <AutoSkillsToggle workspaceId={workspaceId} scope="chapter" disabled={disabled} />
      <ProseSkillNote workspaceId={workspaceId} bookName={profile.title ?? ''} />
      <GenreRulesToggle workspaceId={workspaceId} scope="chapter" disabled={disabled} />
    </div>
  );
}

function ThisBatch({ plan, horizon }: { plan: BatchPlan | null; horizon: BookStats['horizon'] }) {
  if (!plan) {
    return <Note tone="danger">{NOTHING_WRITTEN}</Note>;
  }
  if ('error' in plan) return <Note tone="danger">{plan.error}</Note>;
  const { from, count, settleFirst } = plan;
  const planEnd = planEndWithin(horizon, lastOf(plan));
  return (
    <p>
      <b className={styles.batch}>
        这一批：第 {from}–{lastOf(plan)} 章（{count} 章）
      </b>
      {settleFirst && (
        <span className={styles.dim}>
          第 {settleFirst} 章写了还没结算：先结算它（下一章的前情、伏笔、人物状态都从结算来）。
        </span>
      )}
      {planEnd && (
        <span className={styles.dim}>
          规划只到第 {planEnd} 章：再往后没有章纲，可以先在「逐章写作」里补下一段规划。
        </span>
      )}
    </p>
  );
}

function Explanation({ plan }: { plan: BatchPlan | null }) {
  const known = plan && !('error' in plan) ? plan : null;
  const first = known?.settleFirst ? 1 : 0;
  const range = known ? `（这一批约 ${known.count * 4 + first}–${known.count * 6 + first} 轮）` : '';
  return (
    <div className={styles.explained}>
      <p>
        <b>每章怎么走</b>
        与「逐章写作」同一套提示词：场景规划（读回后直接采用）→ 写正文 → 审稿 →
        修订（审稿和自检都没有要改的就跳过）→ 复审（审稿有严重问题时）→ 本机自检 →
        结算，并写回伏笔台账、设定集和本章摘要（与你在结算页不改勾选直接点「应用」一样）。
      </p>
      <div>
        <b>哪里会停下来等你</b>
        <ul className={styles.facts}>
          <li>修订后复审仍有严重问题；</li>
          <li>本机自检还有硬问题（字数严重不对、锚点卡禁用词……）；</li>
          <li>结算结果对不上（标错章、没有摘要、伏笔在台账里找不到）——不会自动写回，交给结算页核对；</li>
          <li>助手出错、写得太短、写回失败。</li>
        </ul>
        停下来时写明原因和去哪里看：「继续」重新检查这一道，「跳过」放行。一批做完也会停——不会自己接着写下一批。
      </div>
      <p>
        <b>大概花多少</b>
        每章约 4–5 轮助手执行{range}，比逐章手动做用量大。整个过程这台电脑要开着。
      </p>
    </div>
  );
}
