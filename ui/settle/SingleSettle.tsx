/*
 * Runs the settling of a single chapter as a page with steps: pick a chapter, hand over the
 * prompt, paste or await the result, review it. A session made once per mount holds the state in a
 * store and does the work; the page subscribes to that store and draws the panel of the current
 * stage. useSettlePage ties the session to the outside: opening and closing, the active tab, a
 * chapter sent from another page, catalogue changes and the wait for a result. Without a workspace
 * only a hint is shown and no session is made.
 */
import { lazy, Suspense, useEffect, useState } from 'react';
import { useStore } from 'zustand';
import { canTakeSettleTarget } from '../book/book-nav';
import { useBookScope } from '../book/book-scope';
import { useWriteWorkspace } from '../book/book-state';
import { useAgentResultWait } from '../book/result-wait';
import { UnreadableResult } from '../book/UnreadableResult';
import { useCatalogueChanges } from '../book/use-catalogue-changes';
import { WaitingForResult } from '../book/WaitingForResult';
import { ModelRoutesButton } from '../settings/ModelRoutesButton';
import { useApp } from '../state/app-store';
import { invoke } from '../state/request';
import { pageStorage } from '../state/storage';
import { Button } from '../widgets/Button';
import { EmptyState } from '../widgets/EmptyState';
import { useInlineConfirm } from '../widgets/InlineConfirm';
import { IconFolder, IconList, IconRefresh } from '../widgets/icons';
import { Note } from '../widgets/Note';
import { PageHead } from '../widgets/PageHead';
import { StepBar } from '../widgets/StepBar';
import { PastePanel } from './PastePanel';
import { PickPanel } from './PickPanel';
import { PromptPanel } from './PromptPanel';
import styles from './parts.module.css';
import type { SettleModeProps } from './SettleModeTabs';
import { SettleReviewPanel } from './SettleReviewPanel';
import { createSettleSession, type SettleSession } from './settle-session';
import { type SettleState, STAGES, shownChapters } from './settle-state';

/**
 * Loaded when the ledger is first opened. It has to stay at module level: made inside a component,
 * it would be a new type on each render and lose its state.
 */
const HookLedgerPanel = lazy(() => import('../planning/HookLedgerPanel'));

/** Settles one chapter after the other. */
export function SingleSettle({ bookBar, tabs }: SettleModeProps) {
  const { workspaceId } = useWriteWorkspace();
  // The split keeps the session and its hooks in a component that can count on a workspace id.
  if (workspaceId) return <BookSettle workspaceId={workspaceId} bookBar={bookBar} tabs={tabs} />;
  return (
    <div className={styles.page}>
      <PageHead title="章节结算" note="先进入一个空间，再结算这一章" />
      {tabs}
      <EmptyState icon={<IconFolder size={22} />} title="还没选择空间">
        在「全部文件」里进入你的长篇所在空间，这里会列出所有正文章节
      </EmptyState>
    </div>
  );
}

/** Keeps the session in step with its tab, and takes up the chapter that another page sends here. */
function useSettlePage(session: SettleSession, state: SettleState, workspaceId: string) {
  const scope = useBookScope();
  const activeTab = useApp((app) => app.activeTab);
  const target = useApp((app) => app.settleTarget);
  // Outside a book scope the tab is known as settle; inside one, the key of the scope decides.
  const isActive = activeTab === (scope?.tabKey ?? 'settle');
  const { loading, sourceError, busy } = state;

  // Declared first because effects run in order, so the session is open before the first load.
  // close is passed on as a bare function and must work without its object in front.
  useEffect(() => {
    session.open();
    return session.close;
  }, [session]);
  // Loads whenever the tab becomes active, so a hidden tab reads nothing and coming back to it
  // reads the material again.
  useEffect(() => {
    if (isActive) void session.load();
  }, [session, isActive]);
  // The target stays in the app store until the session is able to take it. Since loading,
  // sourceError and busy are dependencies, the effect tries again as soon as one of them changes.
  useEffect(() => {
    if (!target || loading || sourceError || busy) return;
    if (!canTakeSettleTarget({ activeTab, scope, workspaceId, target })) return;
    // Cleared before it is taken, because takeTarget is asynchronous and may change loading or
    // busy. With the target still set, the effect would run again and take the same chapter twice.
    useApp.getState().clearSettleTarget();
    void session.takeTarget(target);
  }, [session, target, loading, sourceError, busy, activeTab, scope, workspaceId]);
  useCatalogueChanges(workspaceId, session.followFolder);
  useAgentResultWait(state.wait, (mode) => void session.checkWait(mode));
}

function BookSettle({ workspaceId, bookBar, tabs }: SettleModeProps & { workspaceId: string }) {
  const confirm = useInlineConfirm();
  // The initialiser runs once, so the session and its store outlive each redraw. It keeps the ask
  // of the first render, which therefore has to go on working later. The app state and the clock
  // are given as functions, so that the session reads the current value at each call.
  const [session] = useState(() =>
    createSettleSession({
      invoke,
      workspaceId,
      ask: confirm.ask,
      app: useApp.getState,
      storage: pageStorage,
      now: Date.now,
    }),
  );
  const state = useStore(session.store);
  // Shared by the button in the head and the one in the review panel, so both open the same
  // ledger.
  const [ledgerOpen, setLedgerOpen] = useState(false);
  const openLedger = () => setLedgerOpen(true);
  useSettlePage(session, state, workspaceId);
  const { stage, loading, busy, sourceError, hooks, canonEntries, wait, picked } = state;
  // Counts would mislead after a failed read, so the failure takes their place; the text for
  // loading comes before either.
  const hint = sourceError
    ? '结算材料读取失败'
    : `识别到 ${shownChapters(state).length} 个章节文件 · 台账 ${hooks.length} 条 · 设定 ${canonEntries.length} 条`;

  // The step bar works with positions in STAGES for its labels, its current step and its pick, so
  // the index handed to onPick has an entry there. A wait whose result is unreadable is left to
  // UnreadableResult, and the waiting box is then hidden. The review stage also needs a review and
  // a picked chapter before its panel is drawn.
  return (
    <div className={styles.page}>
      <PageHead
        title="章节结算"
        note="写完一章就结算一次：把这一章埋了什么、收了什么、有什么爽点，落进伏笔台账、设定集与章节摘要"
      >
        <ModelRoutesButton workspaceId={workspaceId} />
        <Button size="sm" icon={<IconList size={14} />} onClick={openLedger}>
          看台账
        </Button>
        <Button
          size="sm"
          icon={<IconRefresh size={14} />}
          disabled={loading || busy}
          onClick={() => void session.load()}
        >
          刷新
        </Button>
      </PageHead>
      {bookBar}
      {tabs}
      <div className={styles.steps}>
        <StepBar
          label="结算步骤"
          steps={STAGES.map(({ key, label }) => ({ label, disabled: !session.canGo(key) }))}
          current={STAGES.findIndex(({ key }) => key === stage)}
          onPick={(index) => session.go(STAGES[index]!.key)}
        />
        <p>{loading ? '读取中…' : hint}</p>
      </div>
      {sourceError && <Note tone="danger">{sourceError}。请点击右上角「刷新」，读取成功后再结算。</Note>}
      <UnreadableResult reason={wait?.unreadable} onRewrite={session.askToRewrite} />
      {wait && !wait.unreadable && (
        <WaitingForResult
          workspaceId={workspaceId}
          record={wait}
          actions={
            <>
              <Button
                size="sm"
                title="现在就去看一眼结果文件写好了没"
                onClick={() => void session.checkWait('manual')}
              >
                立即检查
              </Button>
              <Button
                size="sm"
                variant="ghost"
                title="不再自动读回；助手那边跑完了仍可手动「读取」"
                onClick={() => session.stopWait()}
              >
                不等了
              </Button>
            </>
          }
        >
          等 云端助手 写好第 <b>{picked?.ch}</b> 章的结算结果（提示词已交给它，<b>按发送</b>执行）。 写好后
          <b>自动读回并解析</b>，直接进入「确认应用」，可以先去做别的。
        </WaitingForResult>
      )}
      {stage === 'pick' && <PickPanel session={session} state={state} />}
      {stage === 'prompt' && <PromptPanel session={session} state={state} workspaceId={workspaceId} />}
      {stage === 'paste' && <PastePanel session={session} state={state} />}
      {stage === 'review' && state.review && picked && (
        <SettleReviewPanel
          session={session}
          state={state}
          picked={picked}
          confirm={confirm}
          openLedger={openLedger}
          review={state.review}
        />
      )}
      <p className={styles.tip}>
        为什么要有这一步：长篇最容易死在"埋了忘收"。每章花一分钟结算，台账里的<b>悬置章数</b>
        会一直提醒你哪些该收了 —— 这是唯一能撑到 300 章还不崩的办法。
      </p>
      {ledgerOpen && (
        <Suspense>
          <HookLedgerPanel
            workspaceId={workspaceId}
            onClose={() => {
              // Closes at once and then reads again without waiting, since hooks may have been
              // changed in the ledger and the session still holds the earlier list.
              setLedgerOpen(false);
              void session.load();
            }}
          />
        </Suspense>
      )}
    </div>
  );
}
