/** What is said of a plan: by this computer at once, by the assistant when asked. */

import type { PlanIssue } from '../book/hook-plan-check';
import { Badge } from '../widgets/Badge';
import { Button } from '../widgets/Button';
import { Checkbox } from '../widgets/Checkbox';
import { Disclosure } from '../widgets/Disclosure';
import { IconCheck } from '../widgets/icons';
import styles from './HookPlan.module.css';
import type { HookPlanView } from './use-hook-plan';

/** Advice to pay off planted hooks in another chapter. */
export function DueSuggestions({ due, session }: HookPlanView) {
  if (due.length === 0) return null;
  return (
    <section className={styles.section} aria-label="收章建议">
      <header>
        <h3>已经埋下的伏笔：助手建议的收章</h3>
        <p>只是建议：勾上的，点「保存计划」时才改台账里的「计划第几章收」</p>
      </header>
      <ul className={styles.cards}>
        {due.map(({ hookId, title, from, to, reason, checked }) => (
          <li key={hookId}>
            <Checkbox checked={checked} onChange={() => session.toggleDue(hookId)}>
              <b>{title}</b> {from === null ? '原来没定第几章收' : `原计划第 ${from} 章收`} → 建议第 {to} 章收
              {reason && <small className={styles.reason}>{reason}</small>}
            </Checkbox>
          </li>
        ))}
      </ul>
    </section>
  );
}

const MARK = { warn: '⚠', info: 'ℹ' } as const;

interface CheckSectionProps extends HookPlanView {
  /** Leads to the first of these rows. */
  onJump: (keys: readonly string[]) => void;
}

export function CheckSection({ onJump, ...view }: CheckSectionProps) {
  const { issues, check, checkStale, session } = view;
  if (issues.length === 0 && !check) return null;
  return (
    <section className={styles.section} aria-label="计划检查">
      {issues.length > 0 && (
        <Disclosure open summary={<Findings {...view} />}>
          <ul className={styles.issues}>
            {issues.map((issue) => (
              <Finding key={`${issue.text}${issue.keys[0]}`} issue={issue} onJump={onJump} />
            ))}
          </ul>
        </Disclosure>
      )}
      {check && (
        <div className={styles.review}>
          <header>
            <h3>助手的检查意见</h3>
            <Badge tone={check.result.verdict === 'ok' ? 'ok' : 'warn'}>
              {check.result.verdict === 'ok' ? '没发现明显问题' : `${check.result.issues.length} 条建议`}
            </Badge>
            <p>只是建议，助手没有改动你的计划</p>
            <Button size="sm" variant="ghost" onClick={session.dismissCheck}>
              清除
            </Button>
          </header>
          {checkStale && (
            <p className={styles.stale}>这份意见之后你又改过计划，下面的内容可能已经对不上了。</p>
          )}
          {check.result.issues.length === 0 ? (
            <p>
              <IconCheck size={14} /> 助手没有提出问题。
            </p>
          ) : (
            <ul className={styles.issues}>
              {check.result.issues.map(({ level, where, text }) => (
                <li key={`${where}${text}`} data-level={level}>
                  <b>{where}</b> {text}
                </li>
              ))}
            </ul>
          )}
        </div>
      )}
    </section>
  );
}

function Findings({ issues, plan }: Pick<HookPlanView, 'issues' | 'plan'>) {
  const warnings = issues.filter(({ level }) => level === 'warn').length;
  const rest = issues.length - warnings;
  const hasExample = [...plan.hooks, ...plan.thrills].some(({ example }) => example);
  return (
    <>
      <b>检查</b> {warnings > 0 ? `${warnings} 条需要留意` : '没有硬伤'}，另有 {rest}{' '}
      条提示（本机即时检查，点一条跳到那一行
      {hasExample && '；带「示例」的行不参与检查'}）
    </>
  );
}

const Finding = ({ issue, onJump }: { issue: PlanIssue; onJump: CheckSectionProps['onJump'] }) => {
  const { level, text, keys } = issue;
  const line = `${MARK[level]} ${text}`;
  return (
    <li data-level={level}>
      {keys.length > 0 ? (
        <button type="button" onClick={() => onJump(keys)}>
          {line}
        </button>
      ) : (
        line
      )}
    </li>
  );
};
