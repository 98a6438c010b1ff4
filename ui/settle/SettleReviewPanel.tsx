/*
 * Shows the chapter text next to the settlement of that chapter, where each claim is ticked or
 * left out before it is applied. The review sits in the store of the session: a tick replaces it
 * there, the page draws again, and dueOf works out what still has to be saved. That result drives
 * the apply button, the saved marks and the way on to the next chapter. Writing itself is left to
 * session.apply, which can be pressed again for entries that failed. Unlike the batch review, this
 * one puts a new review object into the store for each change.
 */
import { memo, useLayoutEffect, useMemo, useRef } from 'react';
import { pad3 } from '../../common/chapter-review';
import { useBookNav } from '../book/book-nav';
import { THRILL_LEVEL_LABEL } from '../book/ledgers';
import { resolveOpTarget } from '../book/settlement';
import { chapterWords } from '../chapter/chapter-text';
import { grouped } from '../state/amounts';
import { Badge } from '../widgets/Badge';
import { Button } from '../widgets/Button';
import { Checkbox } from '../widgets/Checkbox';
import type { useInlineConfirm } from '../widgets/InlineConfirm';
import { IconCheck } from '../widgets/icons';
import { Note } from '../widgets/Note';
import { ActionTag } from './ActionTag';
import { PlannedTag } from './PlannedTag';
import { PlanReviewGroup } from './PlanReviewGroup';
import { ReviewGroup, ReviewItem } from './ReviewParts';
import type { ItemList } from './rebuild-review';
import styles from './SettleReviewPanel.module.css';
import { StoryStateGroups } from './StoryStateGroups';
import { tallyText } from './settle-apply';
import { dueOf, flipped, type SettleReview } from './settle-review';
import type { SettleSession } from './settle-session';
import { bodyOf, type PickedChapter, type SettleState } from './settle-state';

/** The chapter beside the claims about it. */
const ChapterText = memo(({ chapter, text, isCut }: { chapter: number; text: string; isCut: boolean }) => (
  <section className={styles.text} aria-label="结算时读取的正文">
    <h2>
      第 {chapter} 章正文 <small>{grouped(chapterWords(text))} 字</small>
    </h2>
    <p className={styles.dim}>这是选章时读取的正文；应用结果前会再次核对是否有变化。</p>
    {isCut && <Note>结算提示词只包含前 18,000 个字符，下方显示完整正文。</Note>}
    {/* biome-ignore lint/a11y/noNoninteractiveTabindex: what scrolls has to be reached by the keyboard. */}
    <div className={styles.prose} tabIndex={0}>
      {text}
    </div>
  </section>
));

interface SettleReviewPanelProps {
  session: SettleSession;
  state: SettleState;
  picked: PickedChapter;
  review: SettleReview;
  /**
   * Owned by the page that also builds the session. The panel draws its bar above the buttons and
   * holds back the apply button while a question is pending.
   */
  confirm: ReturnType<typeof useInlineConfirm>;
  openLedger: () => void;
}

/** Every claim of a settlement beside the chapter, to be let into the book or not. */
export function SettleReviewPanel(props: SettleReviewPanelProps) {
  const { session, state, picked, review, confirm, openLedger } = props;
  const { fullBody, hooks, saveSummary, busy, loading, sourceError } = state;
  // Depends on the text alone, so a change of busy or of a tick keeps the same body object. The
  // memo below has body among its inputs and would otherwise run on each render.
  const body = useMemo(() => bodyOf({ fullBody }), [fullBody]);
  // What is left to save, by the current ticks. saveSummary is an input because switching the
  // summary on or off changes what is due.
  const due = useMemo(() => dueOf(review, body, saveSummary), [review, body, saveSummary]);
  // applied is null until a first apply has given its tally; done holds the indexes that are
  // already written, for each list that has such a set.
  const { result, sel, done, applied } = review;
  // The store merges only its top level, so the other fields of the review have to be spread in
  // here or they would be lost. The base is the review of this render, not the latest in the
  // store: two calls in one handler would drop the first change, so related changes belong in one
  // patch.
  const set = (patch: Partial<SettleReview>) => session.store.setState({ review: { ...review, ...patch } });
  // Copies sel around the changed list, so the other lists keep their ticks. The new review that
  // comes of it makes due run again and brings the count on the button up to date.
  const flip = (list: ItemList, index: number) => set({ sel: { ...sel, [list]: flipped(sel[list], index) } });
  // Box for one claim. All boxes are locked while busy, and a written entry stays locked so that
  // its tick cannot change afterwards. Thrills have no set in done, hence the check of the list
  // before the lookup; they go into the summary and stay open for changes.
  const itemOf = (list: ItemList, index: number) => ({
    checked: sel[list].has(index),
    disabled: busy || (list !== 'thrillIdx' && done[list].has(index)),
    onToggle: () => flip(list, index),
  });
  // mention is only counted in the note above the ledger changes. It gets no boxes, as a hook that
  // is merely mentioned is not written back.
  const { newHookCandidates, upsert, mention, canonUpdates, thrills } = result;
  const { go } = useBookNav();
  const top = useRef<HTMLDivElement>(null);
  // The chapter and the claims need the whole height of a small window.
  // biome-ignore lint/correctness/useExhaustiveDependencies: each result is read from its beginning.
  useLayoutEffect(() => {
    // Runs before the browser paints, so the new result does not first flash at the old scroll
    // position. A tick replaces the review but carries the same result object over, so the page
    // does not jump while the author works down the list.
    top.current?.scrollIntoView({ block: 'start' });
  }, [result]);
  // Nothing due is not enough: with no box ticked and no summary to save, pending may be 0 before
  // anything was applied. Only when both hold does the button read 已全部应用 and the way on appear,
  // which leads from chapter 12 to chapter:13. If something is due after an apply, the button
  // offers a retry with that number.
  const isDone = applied !== null && due.pending === 0;

  // The apply button needs material that has been read without an error, something due and no open
  // question. Going back a step or to another chapter is blocked only while busy.
  return (
    <div ref={top} className={styles.columns}>
      <ChapterText chapter={picked.ch} text={fullBody} isCut={body.bodyTruncated} />
      <section className={styles.claims} aria-label="结算结果">
        {result.summary && (
          <div className={styles.summary}>
            <h2>本章摘要</h2>
            <p>{result.summary}</p>
          </div>
        )}
        <StoryStateGroups
          result={result}
          growth={review.growth}
          disabled={busy}
          onGrowth={(growth) => set({ growth })}
        />
        {result.planningReview.length > 0 && (
          <PlanReviewGroup
            state={state}
            review={review}
            body={body}
            set={set}
            chapter={picked.ch}
            isSaved={due.reviewSaved}
          />
        )}

        <ReviewGroup
          title={`新埋的伏笔（${newHookCandidates.length}）`}
          note="取消勾选 = 不记入台账"
          empty={newHookCandidates.length === 0 ? '本章没有新埋伏笔' : undefined}
        >
          {newHookCandidates.map(({ title, detail, dueChapter, plannedHookId }, index) => (
            <ReviewItem
              // biome-ignore lint/suspicious/noArrayIndexKey: a result is never reordered.
              key={index}
              {...itemOf('newIdx', index)}
              title={title}
              tags={
                <>
                  <PlannedTag id={plannedHookId} hooks={hooks} />
                  {dueChapter !== null && <Badge>计划第 {dueChapter} 章收</Badge>}
                </>
              }
            >
              {detail}
            </ReviewItem>
          ))}
        </ReviewGroup>

        <ReviewGroup
          title={`既有伏笔变动（${upsert.length}）`}
          note={mention.length > 0 && `另有 ${mention.length} 条只是被提到（不写回）`}
          empty={upsert.length === 0 ? '本章没有推进或回收任何既有伏笔' : undefined}
        >
          {upsert.map((op, index) => {
            // A change can name its hook by id or by title, so the target is resolved against the
            // ledger first.
            const id = resolveOpTarget(op, { hooks });
            // Falls back to the hooks that this same result plants, which are not in the ledger
            // yet. Titles are compared without outer blanks, so " 断剑 " finds the candidate 断剑. A
            // change without a title matches none of them and stays unnamed.
            const name =
              hooks.find((each) => each.id === id)?.title ??
              newHookCandidates.find(({ title }) => title.trim() === op.hookTitle?.trim())?.title;
            // The spread that locks an unnamed change has to stay after itemOf, because the later
            // prop wins; placed before it, the disabled value of itemOf would open the box again.
            // Only the box is locked here, and its tick is shown as the selection has it.
            return (
              <ReviewItem
                // biome-ignore lint/suspicious/noArrayIndexKey: a result is never reordered.
                key={index}
                {...itemOf('opIdx', index)}
                {...(name ? {} : { disabled: true })}
                title={name ?? <span className={styles.dim}>未知伏笔（{op.hookId || op.hookTitle}）</span>}
                tags={
                  <>
                    {!name && <Badge tone="warn">台账里没有，不写入</Badge>}
                    {op.action === 'defer' && op.dueChapter !== null && (
                      <Badge>改第 {op.dueChapter} 章收</Badge>
                    )}
                    <ActionTag action={op.action} />
                  </>
                }
              >
                {op.note}
              </ReviewItem>
            );
          })}
        </ReviewGroup>

        <ReviewGroup
          title={`设定集变更（${canonUpdates.length}）`}
          note="已存在的条目是「追加」不是覆盖"
          empty={canonUpdates.length === 0 ? '本章没有确立新的硬设定' : undefined}
        >
          {canonUpdates.map(({ matchTitle, summary, action }, index) => (
            <ReviewItem
              // biome-ignore lint/suspicious/noArrayIndexKey: a result is never reordered.
              key={index}
              {...itemOf('canonIdx', index)}
              title={matchTitle}
              tags={action === 'create' ? <Badge tone="warn">新建</Badge> : <Badge tone="ok">追加</Badge>}
            >
              {summary}
            </ReviewItem>
          ))}
        </ReviewGroup>

        <ReviewGroup
          title={`本章爽点（${thrills.length}）`}
          note="写进摘要，用来统计爽点节奏；需要同时保存摘要"
          empty={thrills.length === 0 ? '本章没有标出爽点（平淡章也正常，别硬凑）' : undefined}
        >
          {thrills.map(({ kind, note, level }, index) => (
            <ReviewItem
              // biome-ignore lint/suspicious/noArrayIndexKey: a result is never reordered.
              key={index}
              {...itemOf('thrillIdx', index)}
              title={kind}
              tags={<Badge tone={level === 3 ? 'accent' : undefined}>{THRILL_LEVEL_LABEL[level]}爽</Badge>}
            >
              {note}
            </ReviewItem>
          ))}
        </ReviewGroup>

        <div className={styles.save}>
          <Checkbox
            checked={saveSummary}
            disabled={busy}
            onChange={(on) => session.store.setState({ saveSummary: on })}
          >
            同时把摘要写进工作区的 <code>章节结算/第{pad3(picked.ch)}章-摘要.md</code>
          </Checkbox>
          {saveSummary && due.summarySaved && <p className={styles.dim}>章节摘要已保存。</p>}
        </div>

        <footer className={styles.foot}>
          {applied && (
            <p role="status" className={styles.applied}>
              <IconCheck size={15} /> 已写入：{tallyText(applied)}
              {applied.failed > 0 && <b> · 失败 {applied.failed} 条</b>}
            </p>
          )}
          {confirm.bar}
          <div className={styles.buttons}>
            <Button
              variant="primary"
              busy={busy}
              disabled={loading || sourceError !== '' || due.pending === 0 || confirm.pending}
              title={
                due.pending === 0 ? '勾选的条目、摘要与规划复盘均已保存，或尚未勾选可应用内容' : undefined
              }
              onClick={() => void session.apply()}
            >
              {applied ? (isDone ? '已全部应用' : `重试未写入的（${due.pending}）`) : '应用勾选'}
            </Button>
            <Button onClick={openLedger}>打开台账看结果</Button>
            <div className={styles.onward}>
              <Button size="sm" variant="ghost" disabled={busy} onClick={() => session.leaveReview('paste')}>
                回上一步
              </Button>
              <Button size="sm" variant="ghost" disabled={busy} onClick={() => session.leaveReview('pick')}>
                结算别的章
              </Button>
              {isDone && (
                <Button variant="primary" onClick={() => go('chapter', `chapter:${picked.ch + 1}`)}>
                  写下一章 →
                </Button>
              )}
            </div>
          </div>
        </footer>
      </section>
    </div>
  );
}
