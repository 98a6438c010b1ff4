import { type RefObject, useEffect } from 'react';
import { GrowthBanners } from '../shelf/GrowthBanners';
import { StepBar } from '../widgets/StepBar';
import { AuditSection } from './AuditSection';
import { IntentSection } from './IntentSection';
import styles from './Loop.module.css';
import { PackSection } from './PackSection';
import { SettleSection } from './SettleSection';
import { sectionAt } from './sections';
import type { Workbench } from './use-workbench';
import { WriteSection } from './WriteSection';

const FLOW_SECTIONS = ['本章意图', '写作包', '交给云端助手写', '自检 / 审稿', '修订 · 结算'] as const;

const STEPS = FLOW_SECTIONS.map((label) => ({ label }));

/** A section counts as read while it stands in the upper third, from where a step comes up below the bar. */
const BAND = '-100px 0px -68% 0px';

export interface LoopProps {
  bench: Workbench;
  /** Shows a step, and hands the keyboard to it. */
  goTo: (step: number) => void;
  /** Shows the text. */
  showDraft: () => void;
}

interface LoopColumnProps extends LoopProps {
  active: number;
  onActive: (step: number) => void;
  scroller: RefObject<HTMLElement | null>;
}

/** The steps of one chapter, from its intent to its settlement. */
export function Loop({ active, onActive, scroller, ...props }: LoopColumnProps) {
  const { workspaceId, flow, stats, title } = props.bench;
  const { chapter } = flow;

  // biome-ignore lint/correctness/useExhaustiveDependencies: another chapter brings new sections.
  useEffect(() => {
    const root = scroller.current;
    const sections = STEPS.flatMap((_, step) => sectionAt(root, step) ?? []);
    if (sections.length === 0) return;
    // Only what has come or gone is reported.
    const inView = new Set<number>();
    const observer = new IntersectionObserver(
      (reports) => {
        for (const { target, isIntersecting } of reports) {
          const step = sections.indexOf(target as HTMLElement);
          if (isIntersecting) inView.add(step);
          else inView.delete(step);
        }
        if (inView.size > 0) onActive(Math.min(...inView));
      },
      { root, rootMargin: BAND },
    );
    for (const section of sections) observer.observe(section);
    return () => observer.disconnect();
  }, [workspaceId, chapter, onActive, scroller]);

  return (
    <>
      <div className={styles.steps}>
        <StepBar label="本章步骤" steps={STEPS} current={active} onPick={props.goTo} />
      </div>
      {chapter <= 0 ? (
        <p className={styles.reading}>读取中…</p>
      ) : (
        <>
          <IntentSection {...props} />
          {stats && <GrowthBanners stats={stats} bookTitle={title} />}
          <PackSection {...props} />
          <WriteSection {...props} />
          <AuditSection {...props} />
          <SettleSection {...props} />
        </>
      )}
    </>
  );
}
