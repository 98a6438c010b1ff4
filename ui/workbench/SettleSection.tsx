import { Button } from '../widgets/Button';
import { IconArrowRight, IconCheck } from '../widgets/icons';
import type { LoopProps } from './Loop';
import styles from './Loop.module.css';
import { Section } from './Section';

/** Ends the work on a chapter. */
export function SettleSection({ bench }: LoopProps) {
  const { flow, hasDraft, saveFirst, pendingHooks, selectChapter } = bench;
  const { chapter, summaryOk, editedSettled } = flow;
  return (
    <Section
      step={4}
      title="结算"
      hint="把这一章埋了什么、收了什么落进台账与设定集；下一章的「前情」从这里来"
    >
      <div className={styles.action}>
        <Button
          variant="primary"
          icon={<IconCheck size={15} />}
          disabled={!hasDraft || saveFirst}
          onClick={flow.goSettle}
        >
          {summaryOk ? '已结算过，再结算一次' : '去结算本章'}
          <IconArrowRight size={14} />
        </Button>
        {summaryOk && (
          <Button onClick={() => selectChapter(chapter + 1)}>写下一章（第 {chapter + 1} 章）</Button>
        )}
      </div>
      <p className={styles.dim}>
        {editedSettled ? (
          '正文已修改，请重新结算并核对台账'
        ) : summaryOk ? (
          <>
            <IconCheck size={13} /> 摘要已写入，第 {chapter + 1} 章的前情会自动带上它
          </>
        ) : pendingHooks > 0 ? (
          `台账里现有 ${pendingHooks} 条悬置伏笔，结算时会对照它们`
        ) : (
          '结算后才算这一章真正写完'
        )}
      </p>
    </Section>
  );
}
