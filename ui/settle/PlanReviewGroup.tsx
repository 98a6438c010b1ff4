import { REVIEW_STATUS_LABELS } from '../book/planning-review';
import { Badge } from '../widgets/Badge';
import { Checkbox } from '../widgets/Checkbox';
import { Note } from '../widgets/Note';
import { ReviewGroup, ReviewItem } from './ReviewParts';
import styles from './SettleReviewPanel.module.css';
import { flipped, reviewItemError, type SettleBody, type SettleReview } from './settle-review';
import type { SettleState } from './settle-state';

interface PlanReviewGroupProps {
  state: SettleState;
  review: SettleReview;
  body: SettleBody;
  chapter: number;
  isSaved: boolean;
  set: (patch: Partial<SettleReview>) => void;
}

/** What became of the author's plan: confirmed one by one, since only the author knows what was meant. */
export function PlanReviewGroup({ state, review, body, chapter, isSaved, set }: PlanReviewGroupProps) {
  const { busy, plan, saveSummary } = state;
  const { result, planningIdx } = review;
  return (
    <ReviewGroup title="规划与正文对照（叙事分析）" note="默认不确认；逐项复核正文证据后勾选">
      {!plan.adopted && <Note>本章规划尚未由作者采用，不能保存规划复盘。</Note>}
      {body.bodyTruncated && (
        <Note>正文已截断，不能判断整章「仍待兑现」；其他状态只接受当前正文中能核对的短证据。</Note>
      )}
      {result.planningReview.map(({ expectation, status, actual, evidence }, index) => {
        const error = reviewItemError(result, index, body, chapter, plan.adopted);
        const found = status === 'pending' ? '完整正文待作者复核' : '已在正文找到';
        return (
          <ReviewItem
            // biome-ignore lint/suspicious/noArrayIndexKey: a result is never reordered.
            key={index}
            checked={planningIdx.has(index)}
            // What was confirmed before can always be taken back.
            disabled={busy || (error !== null && !planningIdx.has(index))}
            onToggle={() => set({ planningIdx: flipped(planningIdx, index) })}
            title={expectation}
            tags={<Badge>{REVIEW_STATUS_LABELS[status]}</Badge>}
          >
            实际：{actual || '尚无确认的变化'}
            <br />
            正文短证据：{evidence || '无'} · {error ? `不可确认：${error}` : found}
          </ReviewItem>
        );
      })}
      <Checkbox
        checked={review.reviewInSummary}
        disabled={busy || !saveSummary}
        onChange={(reviewInSummary) => set({ reviewInSummary })}
      >
        同时将已确认复盘写入摘要独立的「期待复盘」分析段；不会写入事实摘要、设定或台账
      </Checkbox>
      {isSaved && planningIdx.size > 0 && (
        <p className={styles.dim}>所选复盘已保存在本机本书第 {chapter} 章规划中。</p>
      )}
    </ReviewGroup>
  );
}
