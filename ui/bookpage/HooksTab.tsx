import { useState } from 'react';
import { type BookStats, invalidateBookStats } from '../book/book-stats';
import { notReadHere } from '../book/files-elsewhere';
import type { LedgerHook } from '../book/hook-stats';
import type { BookResources } from '../book/resources';
import { HookLedgerPanel, HookPlanPanel } from '../shelf/joined';
import { Button } from '../widgets/Button';
import { Dim } from '../widgets/Dim';
import { IconSparkles } from '../widgets/icons';
import { HookLines } from './HookLines';
import styles from './HooksTab.module.css';
import { PlanningDocuments } from './PlanningDocuments';
import { Section } from './parts';
import parts from './parts.module.css';
import type { TabProps } from './tab-context';
import { useHooks } from './use-hooks';

const MAX_ATTENTION = 8;

/** What the book has promised its readers, and whether it keeps it. */
export function HooksTab({ ctx }: TabProps) {
  const { workspaceId, known, res, loading } = ctx;
  const thrillPlan = known.chapters?.thrillPlan;
  const hooks = useHooks(ctx);
  const [drawer, setDrawer] = useState<'ledger' | 'plan' | null>(null);
  return (
    <div className={parts.tab}>
      {known.hooks ? (
        <Ledger hooks={known.hooks.hooks} />
      ) : (
        <Dim>{loading ? '读取中…' : '伏笔统计读不到，点刷新重试'}</Dim>
      )}
      <Section title="按类型">
        <HookLines state={hooks} />
      </Section>
      <div className={parts.row}>
        <Button variant="primary" icon={<IconSparkles />} onClick={() => setDrawer('plan')}>
          用 Skill 生成伏笔计划
        </Button>
        <Button onClick={() => setDrawer('ledger')}>打开伏笔台账</Button>
      </div>
      <PlanningDocuments ctx={ctx} steps={['outline', 'chapters']} topic="hooks" />
      <Section title="爽点计划与兑现">
        <Dim>计划与正文结算分别记录；统计只对照已结算章节，并以计划章前后两章内是否出现爽点作为参考。</Dim>
        {thrillPlan && (
          <p>
            计划 {thrillPlan.planned} 个 · 已到可核对范围 {thrillPlan.due} 个 · 附近有爽点记录{' '}
            {thrillPlan.met} 个
          </p>
        )}
        {res ? <Thrills res={res} /> : <Dim>{loading ? '读取中…' : '爽点计划暂时读不到，请刷新重试。'}</Dim>}
        <div>
          <Button onClick={() => setDrawer('plan')}>查看 / 编辑伏笔与爽点计划</Button>
        </div>
      </Section>
      {drawer === 'ledger' && (
        <HookLedgerPanel
          workspaceId={workspaceId}
          onClose={() => {
            setDrawer(null);
            invalidateBookStats(workspaceId);
          }}
        />
      )}
      {drawer === 'plan' && (
        <HookPlanPanel
          workspaceId={workspaceId}
          onClose={() => {
            setDrawer(null);
            ctx.refresh();
          }}
        />
      )}
    </div>
  );
}

const planted = ({ plantedChapter }: LedgerHook) => `第 ${plantedChapter ?? '—'} 章埋`;

function Ledger({ hooks }: Pick<BookStats, 'hooks'>) {
  const { attention, dueNext, recentResolved } = hooks;
  return (
    <>
      <p>
        悬置 {hooks.planted} · 该收了{' '}
        {attention.length > 0 ? <b className={styles.alarm}>{attention.length}</b> : 0} · 已回收{' '}
        {hooks.resolved} · 放弃 {hooks.abandoned} · 计划中 {hooks.planned}
      </p>
      {attention.length > 0 && (
        <Section title="该收了">
          <ul className={styles.hooks}>
            {attention.slice(0, MAX_ATTENTION).map(({ hook, reason, chapters }) => (
              <li key={hook.id}>
                <b>{hook.title}</b>
                <span>
                  {planted(hook)} · 计划第 {hook.dueChapter ?? '—'} 章收
                </span>
                <span className={styles.alarm}>
                  {reason === 'overdue' ? '逾期' : '悬置'} {chapters} 章
                </span>
              </li>
            ))}
          </ul>
        </Section>
      )}
      {dueNext.length > 0 && (
        <Section title="下一章计划收">
          <ul className={styles.hooks}>
            {dueNext.map((hook) => (
              <li key={hook.id}>
                <b>{hook.title}</b>
                <span>{planted(hook)}</span>
              </li>
            ))}
          </ul>
        </Section>
      )}
      {recentResolved.length > 0 && (
        <Section title="最近回收">
          <ul className={styles.hooks}>
            {recentResolved.map((hook) => (
              <li key={hook.id}>
                <b>{hook.title}</b>
                <span>
                  {planted(hook)} → 第 {hook.resolvedChapter ?? '—'} 章收
                </span>
              </li>
            ))}
          </ul>
        </Section>
      )}
    </>
  );
}

function Thrills({ res }: { res: BookResources }) {
  const thrills = res.thrillPlan ?? [];
  if (thrills.length === 0) return <Dim>{noThrills(res)}</Dim>;
  return (
    <ul className={styles.hooks}>
      {thrills.map(({ key, chapter, kind, note }) => (
        <li key={key}>
          <b>{chapter === null ? '章节待定' : `第 ${chapter} 章附近`}</b>
          <span>
            {kind || '爽点'} · {note}
          </span>
        </li>
      ))}
    </ul>
  );
}

function noThrills(res: BookResources): string {
  if (res.fileReadFailed?.thrills) return '爽点计划暂时读不到，请刷新重试。';
  if (!res.filesKnown) return notReadHere(res.workspaceId);
  if (res.thrillPlan) return '爽点计划文件没有识别出条目，请打开开写计划查看。';
  return '还没有单独的爽点计划，可在开写计划里填写或让助手生成。';
}
