import { useEffect, useRef, useState } from 'react';
import { messageOf } from '../../common/errors';
import type { NovelPlan, NovelPlanStep } from '../../common/records/plan';
import { loadBookProfile } from '../book/book-profile';
import { invoke } from '../state/request';
import { Badge } from '../widgets/Badge';
import { Button } from '../widgets/Button';
import styles from './BookPlanningCenter.module.css';
import { loadPlanStates, OPENING, type PlanStates, planSummary, stateLabel } from './plan-states';

interface BookPlanningCenterProps {
  workspaceId: string;
  plan: NovelPlan;
  /** Changing it reads the states again. */
  revision?: number;
  onOpenChapter?: () => void;
  /** The plan as it is after a review was confirmed. */
  onPlanChange?: (plan: NovelPlan) => void;
  /** `ask`: the assistant is to work on the step. */
  onSelect: (step: NovelPlanStep, ask: boolean) => void;
}

/** The checklist of a book's planning. */
export function BookPlanningCenter(props: BookPlanningCenterProps) {
  const { workspaceId, plan, revision, onOpenChapter, onPlanChange, onSelect } = props;
  const states = usePlanStates(workspaceId, plan, revision);
  const [confirming, setConfirming] = useState('');
  const [failure, setFailure] = useState('');
  const shown = useRef<string | null>(null);
  useEffect(() => {
    shown.current = plan.id;
    return () => {
      shown.current = null;
    };
  }, [plan.id]);

  async function confirmReview({ key }: NovelPlanStep) {
    setConfirming(key);
    setFailure('');
    try {
      const change = { id: plan.id, clearReviewStep: key, expectedStep: plan.step };
      const next = await invoke('knowledge:plan-advance', change);
      if (!next.reviewSteps) throw new Error('服务端尚不支持核对标记，请更新服务端后重试');
      // By now the author may look at another plan.
      if (shown.current === next.id) onPlanChange?.(next);
    } catch (error) {
      setFailure(`确认核对失败：${messageOf(error)}`);
    } finally {
      setConfirming('');
    }
  }

  return (
    <section aria-label="规划清单" className={styles.center}>
      <p className={styles.summary}>{states ? planSummary(plan.steps, states) : '正在读取规划内容…'}</p>
      {failure && (
        <p role="alert" className={styles.failure}>
          {failure}
        </p>
      )}
      <ol className={styles.steps}>
        {plan.steps.map((step) => {
          const state = states?.get(step.key);
          const isFlagged = plan.reviewSteps?.includes(step.key);
          const isBad = state === 'error' || state === 'different';
          return (
            <li key={step.key}>
              <span className={styles.number}>{step.index + 1}</span>
              <b>{step.title}</b>
              <Badge tone={isBad ? 'warn' : undefined}>
                {states ? stateLabel(step.key, state) : '读取中…'}
              </Badge>
              {isFlagged && <Badge tone="warn">建议核对</Badge>}
              <span className={styles.actions}>
                {step.key === OPENING ? (
                  <Button size="sm" disabled={!onOpenChapter} onClick={onOpenChapter}>
                    打开第一章
                  </Button>
                ) : step.completed ? (
                  <>
                    {isFlagged && (
                      <Button
                        size="sm"
                        variant="ghost"
                        disabled={confirming !== ''}
                        onClick={() => void confirmReview(step)}
                      >
                        {confirming === step.key ? '确认中…' : '标为已核对'}
                      </Button>
                    )}
                    <Button size="sm" variant="ghost" onClick={() => onSelect(step, false)}>
                      {state === 'empty' ? '自己填写' : '查看 / 编辑'}
                    </Button>
                    <Button
                      size="sm"
                      disabled={!states || state === 'error'}
                      onClick={() => onSelect(step, true)}
                    >
                      {state === 'empty' ? '让助手规划' : '让助手完善'}
                    </Button>
                  </>
                ) : (
                  <span className={styles.note}>请在规划向导完成这一步</span>
                )}
              </span>
            </li>
          );
        })}
      </ol>
    </section>
  );
}

/** Null while the states are being read. */
function usePlanStates(workspaceId: string, plan: NovelPlan, revision?: number): PlanStates | null {
  const [states, setStates] = useState<PlanStates | null>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a plan is another one when it was changed, not when it was fetched again.
  useEffect(() => {
    let isShown = true;
    setStates(null);
    const profile = loadBookProfile(workspaceId);
    void loadPlanStates({ invoke, workspaceId, plan, profile }).then((read) => {
      if (isShown) setStates(read);
    });
    return () => {
      isShown = false;
    };
  }, [workspaceId, plan.id, plan.updatedAt, revision]);
  return states;
}
