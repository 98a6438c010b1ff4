/*
 * Lists the claims of a batch, one foldable block per chapter, with a box to tick for each claim
 * and a badge that tells how its quote compares with the chapter text. No state is kept here: the
 * ticks live in the row objects, which flip and toggleGrowth change in place, and onChange then
 * tells the owner to draw again. Apart from growth, a claim is known by its position in its list,
 * and the same index reads its tick, its written mark and its evidence. The lists must therefore
 * keep their order for as long as the row lives.
 */
import type { HookDto } from '../../common/records/hooks';
import { THRILL_LEVEL_LABEL } from '../book/ledgers';
import { opTitle } from '../book/settlement';
import { Badge } from '../widgets/Badge';
import { Disclosure } from '../widgets/Disclosure';
import { IconAlert, IconCheck } from '../widgets/icons';
import { ActionTag } from './ActionTag';
import type { EvidenceState } from './evidence';
import { PlannedTag } from './PlannedTag';
import page from './parts.module.css';
import styles from './RebuildPanel.module.css';
import { ReviewGroup, ReviewItem } from './ReviewParts';
import {
  flip,
  growthReviewRows,
  ITEM_LISTS,
  type ItemList,
  type RebuildReviewRow,
  toggleGrowth,
} from './rebuild-review';

/** How a quote is spoken of. */
const EV: Readonly<Record<EvidenceState, { readonly text: string; readonly tone?: 'ok' | 'warn' }>> = {
  verified: { text: '依据已核对', tone: 'ok' },
  unverified: { text: '依据对不上原文', tone: 'warn' },
  none: { text: '没给依据' },
};

/**
 * The default covers an index for which no evidence state exists; such a claim reads 没给依据. Badge
 * and tooltip are independent: the badge follows the state, the tooltip follows the quote.
 */
const EvidenceTag = ({ state = 'none', quote }: { state?: EvidenceState; quote?: string }) => (
  <Badge tone={EV[state].tone} title={quote ? `云端助手 给的依据：${quote}` : '没有依据'}>
    {EV[state].text}
  </Badge>
);

const Written = () => (
  <Badge tone="ok" icon={<IconCheck size={12} />}>
    已写入
  </Badge>
);

/**
 * Counts marks, not claims. With ev.ops at verified, unverified and opOk at true, false the result
 * is 2, although both marks belong to the second change. A claim without any quote is not a doubt,
 * and growth evidence is not counted.
 */
const doubtsIn = ({ ev, opOk }: RebuildReviewRow): number =>
  [ev.ops, ev.news, ev.canon, ev.thrills].flat().filter((state) => state === 'unverified').length +
  opOk.filter((isFound) => !isFound).length;

interface RebuildReviewProps {
  rows: readonly RebuildReviewRow[];
  hooks: readonly HookDto[];
  disabled: boolean;
  /** Called after each change of a selection. */
  onChange: () => void;
}

/** What the assistant claims of each chapter of a batch. */
export const RebuildReview = ({ rows, ...rest }: RebuildReviewProps) => (
  <div className={styles.rows}>
    {rows.map((row) => (
      <ChapterClaims key={row.ch} row={row} {...rest} />
    ))}
  </div>
);

function ChapterClaims({
  row,
  hooks,
  disabled,
  onChange,
}: Omit<RebuildReviewProps, 'rows'> & { row: RebuildReviewRow }) {
  // sel and done hold indexes into the lists of result, while ev and opOk run parallel to them:
  // ev.ops[2] and opOk[2] both speak of upsert[2].
  const { ch, result, ev, sel, done, opOk } = row;
  const { newHookCandidates, upsert, canonUpdates, thrills, growthEvidence } = result;
  // Read from the row on each render. A memo keyed on the row would keep old ticks, because a
  // toggle changes the content of the row and not its identity.
  const growth = growthReviewRows(row);
  const total =
    newHookCandidates.length + upsert.length + canonUpdates.length + thrills.length + growth.length;
  // Adds the sizes of the selection sets to the ticked growth rows: 4 indexes and 1 growth row out
  // of 7 claims read 勾选 5/7.
  const picked =
    ITEM_LISTS.reduce((sum, list) => sum + sel[list].size, 0) +
    growth.filter(({ checked }) => checked).length;
  const doubts = doubtsIn(row);
  // done has no set for thrills, so the comparison has to come first; it also narrows the type for
  // the lookup after it. Thrills are therefore not marked as written or locked by an earlier
  // apply.
  const isWritten = (list: ItemList, index: number) => list !== 'thrillIdx' && done[list].has(index);
  // Gives ReviewItem its box for one claim. A written entry is locked, so its tick can no longer
  // be changed before a retry.
  const itemOf = (list: ItemList, index: number) => ({
    checked: sel[list].has(index),
    disabled: disabled || isWritten(list, index),
    // The order matters: the row is changed first, then onChange asks for the redraw. React does
    // not notice a change inside the row, so without the call the box would keep its old look.
    onToggle: () => {
      flip(row, list, index);
      onChange();
    },
  });

  const summary = (
    <span className={styles.claim}>
      <b>第{ch}章</b>
      <span>{result.summary || '（没有摘要：这一章不会算重建完成）'}</span>
      {doubts > 0 && (
        <Badge tone="warn" icon={<IconAlert size={12} />}>
          {doubts} 条存疑
        </Badge>
      )}
      <small>{total === 0 ? '只有摘要' : `勾选 ${picked}/${total}`}</small>
    </span>
  );
  // Opens by doubts, which come from evidence and ledger matches and not from ticks, so ticking a
  // box does not change this value.
  return (
    <Disclosure summary={summary} open={doubts > 0}>
      <div>
        {newHookCandidates.map(({ title, detail, dueChapter, plannedHookId, evidence }, index) => (
          <ReviewItem
            // biome-ignore lint/suspicious/noArrayIndexKey: a result is never reordered.
            key={index}
            {...itemOf('newIdx', index)}
            title={`新埋 · ${title}`}
            tags={
              <>
                <PlannedTag id={plannedHookId} hooks={hooks} />
                {dueChapter !== null && <Badge>计划第 {dueChapter} 章收</Badge>}
                {isWritten('newIdx', index) && <Written />}
                <EvidenceTag state={ev.news[index]} quote={evidence} />
              </>
            }
          >
            {detail}
          </ReviewItem>
        ))}
        {upsert.map((op, index) => {
          // The name and the ledger match are two separate checks. An empty name shows 未知伏笔, a
          // false opOk adds the lost mark, and both can appear on one line.
          const name = opTitle(op, hooks);
          return (
            <ReviewItem
              // biome-ignore lint/suspicious/noArrayIndexKey: a result is never reordered.
              key={index}
              {...itemOf('opIdx', index)}
              title={
                <>
                  {name || <span className={page.dim}>未知伏笔</span>}
                  {!opOk[index] && <span className={styles.lost}> 台账里找不到这条伏笔</span>}
                </>
              }
              tags={
                <>
                  {op.action === 'defer' && op.dueChapter !== null && (
                    <Badge>改第 {op.dueChapter} 章收</Badge>
                  )}
                  <ActionTag action={op.action} />
                  {isWritten('opIdx', index) && <Written />}
                  <EvidenceTag state={ev.ops[index]} quote={op.evidence} />
                </>
              }
            >
              {op.note}
            </ReviewItem>
          );
        })}
        {canonUpdates.map(({ matchTitle, summary: fact, action, evidence }, index) => (
          <ReviewItem
            // biome-ignore lint/suspicious/noArrayIndexKey: a result is never reordered.
            key={index}
            {...itemOf('canonIdx', index)}
            title={`设定 · ${matchTitle || '（无标题）'}`}
            tags={
              <>
                {action === 'create' ? <Badge tone="warn">新建</Badge> : <Badge tone="ok">追加</Badge>}
                {isWritten('canonIdx', index) && <Written />}
                <EvidenceTag state={ev.canon[index]} quote={evidence} />
              </>
            }
          >
            {fact}
          </ReviewItem>
        ))}
        {thrills.map(({ kind, note, level, evidence }, index) => (
          <ReviewItem
            // biome-ignore lint/suspicious/noArrayIndexKey: a result is never reordered.
            key={index}
            {...itemOf('thrillIdx', index)}
            title={`爽点 · ${kind}`}
            tags={
              <>
                <Badge tone={level === 3 ? 'ok' : undefined}>{THRILL_LEVEL_LABEL[level]}爽</Badge>
                <EvidenceTag state={ev.thrills[index]} quote={evidence} />
              </>
            }
          >
            {note}
          </ReviewItem>
        ))}
        {growth.length > 0 && (
          <ReviewGroup title="成长">
            {growth.map(({ part, label, text, state, badId, checked }) => (
              <ReviewItem
                key={part}
                checked={checked}
                disabled={disabled || badId}
                onToggle={() => {
                  // Growth is ticked by part instead of by index, with the same change in place
                  // and the same redraw after it. A row with badId cannot be toggled, and its
                  // badge about the stage number takes the place of the evidence.
                  toggleGrowth(row, part);
                  onChange();
                }}
                title={label}
                tags={
                  badId ? (
                    <Badge tone="warn">阶段号不在阶梯里</Badge>
                  ) : (
                    <EvidenceTag state={state} quote={growthEvidence?.[part]} />
                  )
                }
              >
                {text}
              </ReviewItem>
            ))}
          </ReviewGroup>
        )}
      </div>
    </Disclosure>
  );
}
