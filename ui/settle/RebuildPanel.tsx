/*
 * Draws the batch settling of chapters that have no summary yet. useRebuildFlow owns the work and
 * hands back a flow to call and a state to draw; the phase in that state picks the part shown
 * under the range row. Control moves from Next (start a batch) to Awaiting (wait for the result,
 * read it or paste it) to Reviewing (tick and apply), and the applied phase shows Next again for
 * the following batch. The pasted text in Awaiting is kept apart from the state of the flow.
 */
import type { WorkspaceListItem } from '../../common/records/workspace';
import { textFingerprint } from '../../common/text';
import type { BookModel } from '../book/book-model';
import { useBookNav } from '../book/book-nav';
import { WaitingForResult } from '../book/WaitingForResult';
import { useApp } from '../state/app-store';
import { isLocallyHosted, outOfReachText } from '../state/host-state';
import { useUnsaved } from '../state/use-unsaved';
import { Button } from '../widgets/Button';
import { Disclosure } from '../widgets/Disclosure';
import { EmptyState } from '../widgets/EmptyState';
import { IconCheckCircle, IconRobot } from '../widgets/icons';
import { Note } from '../widgets/Note';
import { NumberField } from '../widgets/NumberField';
import { Seg } from '../widgets/Seg';
import { TextArea } from '../widgets/TextArea';
import page from './parts.module.css';
import styles from './RebuildPanel.module.css';
import { RebuildReview } from './RebuildReview';
import { BATCH_BUDGETS } from './rebuild-batch';
import type { CurrentRebuildBatch, RebuildFlow, RebuildState } from './rebuild-flow';
import { type RebuildRange, rangeOf } from './rebuild-range';
import { pendingCountOf } from './rebuild-review';
import { tallyText } from './settle-apply';
import { useRebuildFlow } from './use-rebuild-flow';

interface RebuildPanelProps {
  workspaceId: string;
  workspace: WorkspaceListItem | null;
  model: BookModel;
  /** Chapters were written just now: without any in the book, they are on their way into it. */
  hasImported: boolean;
}

/** Settles the chapters that have no summary yet, several at a time. */
export function RebuildPanel({ workspaceId, workspace, model, hasImported }: RebuildPanelProps) {
  // This hook and the one for the paused status stand above the early returns, since React needs
  // the same hooks in the same order on each render, also while the book has no chapters.
  const { flow, state, confirmBar } = useRebuildFlow(workspaceId, workspace, model);
  const { phase, note, cur, review } = state;
  const isPaused = useApp(({ statusByWs }) => statusByWs[workspaceId]?.phase === 'paused');
  if (model.chapters.length === 0) {
    // Has to be asked before the loading case: that one matches hasImported too, and would show a
    // loading text while the paused reporting keeps the chapters out of the list.
    if (hasImported && isPaused) {
      return (
        <EmptyState title="导入的章节还不在目录里">
          这个空间的目录上报已暂停。在「目录与托管」里恢复后，这里就会列出它们。
        </EmptyState>
      );
    }
    if (model.loading || hasImported) return <EmptyState kind="loading" title="读取章节…" />;
    return (
      <EmptyState title="还没有可以重建的章节">
        工作区的正文目录里还没有「第N章」命名的章节。先在上面「导入章节」把书稿接进来，或去「逐章写作」写第 1
        章。
      </EmptyState>
    );
  }
  // Worked out anew on each render from the model and the state, so the counts follow a changed
  // range as well as a changed book.
  const range = rangeOf(model, state);
  // While a batch is awaited or reviewed the range row is locked, because that batch is already
  // under way. Awaiting needs cur, and Reviewing needs cur and review; without them just the range
  // and the notes are drawn.
  return (
    <section className={page.panel} aria-label="批量重建">
      <p>
        正文共 {range.total} 章（范围内）· 已有摘要 {range.done} · 待重建 {range.pending.length}
        {range.pending.length > 0 && ` · 预计 ${range.batches} 批`}
      </p>
      <RangeRow flow={flow} state={state} disabled={phase === 'awaiting' || phase === 'review'} />
      <p className={page.dim}>
        想先把<b>最近几十章</b>
        接上就够用：台账与前情只影响接下来要写的章；更早的章以后有空再补。批与批严格按顺序做——后一批的提示词里带着前一批写回之后的台账。
      </p>
      {workspace && !isLocallyHosted(workspace) && <Note>{outOfReachText(workspace)}</Note>}
      {note && <Note>{note}</Note>}
      {phase === 'awaiting' && cur && <Awaiting workspaceId={workspaceId} flow={flow} cur={cur} />}
      {phase === 'review' && cur && review && (
        <Reviewing flow={flow} state={state} cur={cur} confirmBar={confirmBar} />
      )}
      {(phase === 'idle' || phase === 'applied') && <Next flow={flow} state={state} range={range} />}
    </section>
  );
}

interface FlowProps {
  flow: RebuildFlow;
  state: RebuildState;
}

/**
 * Counts in units of 万 (10,000): 25_000 would read 约 2.5 万字.
 */
const budgetLabel = (budget: number) => `约 ${budget / 10_000} 万字`;

/**
 * One flag locks the whole row. 全部 goes through the same setRecent as the last 20 chapters, with a
 * count larger than any book has.
 */
const RangeRow = ({ flow, state, disabled }: FlowProps & { disabled: boolean }) => (
  <div className={page.row}>
    从第
    <NumberField name="从第几章" value={state.from} disabled={disabled} onChange={flow.setFrom} />章 到第
    <NumberField name="到第几章" value={state.to} disabled={disabled} onChange={flow.setTo} />章
    <Button size="sm" disabled={disabled} onClick={() => flow.setRecent(20)}>
      只最近 20 章
    </Button>
    <Button size="sm" disabled={disabled} onClick={() => flow.setRecent(1_000_000_000)}>
      全部
    </Button>
    <span className={styles.budget}>
      每批正文
      <Seg
        label="每批正文字数"
        value={state.budget}
        options={BATCH_BUDGETS.map((value) => ({ value, label: budgetLabel(value) }))}
        disabled={disabled}
        onChange={flow.setBudget}
      />
    </span>
  </div>
);

function Next({ flow, state, range }: FlowProps & { range: RebuildRange }) {
  const { go } = useBookNav();
  const { phase, tally, busy } = state;
  // Undefined when nothing in the range is pending, which swaps the start button for the closing
  // line and the way to 逐章写作.
  const [first] = range.pending;
  return (
    <>
      {phase === 'applied' && tally && <Note tone="ok">上一批已写回：{tallyText(tally)}</Note>}
      {first ? (
        <div className={page.row}>
          <Button variant="primary" icon={<IconRobot />} busy={busy} onClick={() => void flow.start()}>
            {busy ? '准备中…' : '准备下一批并交给云端助手'}
          </Button>
          <p className={page.dim}>
            从第 {first.ch} 章起；发送由你按，云端助手 会把结果写进工作区「导入重建/」
          </p>
        </div>
      ) : (
        <div className={page.row}>
          <IconCheckCircle size={16} />
          <p>范围内的章都已重建完成。</p>
          <Button onClick={() => go('chapter')}>去逐章写作 →</Button>
        </div>
      )}
    </>
  );
}

/**
 * Takes the first and last entry as they stand: chapters 12, 13 and 15 read 第 12–15 章, so a gap
 * does not show, and the count that Awaiting prints beside it is the exact one. The batch has to
 * hold at least one chapter, or the text would contain "undefined".
 */
const spanOf = ({ batch }: CurrentRebuildBatch) => `第 ${batch[0]?.ch}–${batch.at(-1)?.ch} 章`;

interface AwaitingProps {
  workspaceId: string;
  flow: RebuildFlow;
  cur: CurrentRebuildBatch;
}

/**
 * Shows the shape only: one object per chapter with its own number, so that one answer covers the
 * batch. The … marks make it invalid as JSON.
 */
const EXAMPLE =
  '{ "chapters": [{ "chapter": 12, "summary": "…", "hookOps": { … }, "canonUpdates": [ … ] }] }';

/**
 * The fingerprint in the record is taken from the trimmed stub, so blank space around the stub
 * does not change it. Copying the prompt and handing it over again need cur.prompt; a batch
 * without it can still be read, pasted or given up.
 */
function Awaiting({ workspaceId, flow, cur }: AwaitingProps) {
  // The key holds the result path, so a draft pasted for one batch does not turn up under another.
  const [text, setText] = useUnsaved(workspaceId, `rebuild/${cur.resultPath}`, '');
  return (
    <>
      <WaitingForResult
        workspaceId={workspaceId}
        record={{ path: cur.resultPath, baseHash: textFingerprint(cur.stub.trim()), at: cur.at }}
      >
        已递交{spanOf(cur)}（{cur.batch.length} 章）。 在「云端协助 → 云端助手」里检查助手后按发送；云端助手
        写完结果文件会自动读回。
        <br />
        结果文件：<code>{cur.resultPath}</code>
      </WaitingForResult>
      <div className={page.row}>
        <Button variant="primary" onClick={() => void flow.readNow()}>
          我已拿到结果，立即读取
        </Button>
        {cur.prompt && (
          <>
            <Button onClick={() => void flow.copyPrompt()}>复制提示词</Button>
            <Button onClick={flow.handOver}>重新交给云端助手</Button>
          </>
        )}
        <Button variant="ghost" className={page.push} onClick={() => void flow.discard()}>
          放弃这一批
        </Button>
      </div>
      <Disclosure summary="云端助手 写不了文件？把它回复的 JSON 粘到这里">
        <TextArea
          aria-label="重建结果"
          className={styles.text}
          rows={6}
          spellCheck={false}
          placeholder={EXAMPLE}
          value={text}
          onChange={setText}
        />
        <div>
          <Button disabled={text.trim() === ''} onClick={() => void flow.loadPasted(text)}>
            解析并预览
          </Button>
        </div>
      </Disclosure>
    </>
  );
}

interface ReviewingProps extends FlowProps {
  cur: CurrentRebuildBatch;
  confirmBar: React.ReactNode;
}

/**
 * RebuildReview changes the rows in place, so flow.bump is what gets new ticks and the count on
 * the button drawn. There is no tally until a first apply; from then on the same button retries
 * what is left.
 */
function Reviewing({ flow, state, cur, confirmBar }: ReviewingProps) {
  const { review, ledger, busy, tally, localSettled } = state;
  const rows = review ?? [];
  // Chapters whose summary still has to be saved. One with a blank summary is left out, as there
  // is nothing to save for it.
  const unsaved = rows.filter(({ ch, result }) => result.summary.trim() && !localSettled.has(ch)).length;
  // Before the first apply the button names the summaries in words, so they are not in the number.
  // Afterwards they are: 1 entry left and 2 unsaved summaries give 重试未写入的（3）.
  const pending = pendingCountOf(rows) + (tally ? unsaved : 0);
  return (
    <>
      <p>
        审阅{spanOf(cur)}的重建结果。<b>依据对不上原文的、指向不存在伏笔的默认没勾</b>
        ——存疑的章已展开；每条的「依据」悬停可看 云端助手 给的原句。
      </p>
      <RebuildReview rows={rows} hooks={ledger} disabled={busy} onChange={flow.bump} />
      {tally && tally.failed > 0 && (
        <Note>有 {tally.failed} 条没写进去（已写入的不会重复新建）：点下面的「重试未写入的」。</Note>
      )}
      {confirmBar}
      <div className={page.row}>
        <Button variant="primary" busy={busy} onClick={() => void flow.apply()}>
          {tally ? `重试未写入的（${pending}）` : `应用已勾选（${pending}）并记下这批的摘要`}
        </Button>
        <Button variant="ghost" disabled={busy} onClick={() => void flow.discard()}>
          放弃这一批
        </Button>
        <p className={page.dim}>每章的摘要文件 = 这章「已重建」的标记；没勾的条目不进台账</p>
      </div>
    </>
  );
}
