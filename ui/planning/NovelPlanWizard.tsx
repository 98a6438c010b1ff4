import { useEffect, useRef, useState } from 'react';
import { useStore } from 'zustand';
import { useBookProfile, useBooks } from '../book/book-state';
import { ResourceDigest } from '../book/ResourceDigest';
import { useAgentResultWait } from '../book/result-wait';
import { BookCoverDrawer } from '../cover/BookCoverDrawer';
import { usePlanPresets } from '../library/plan-presets';
import { useApp } from '../state/app-store';
import { folderText } from '../state/host-state';
import { invoke } from '../state/request';
import { pageStorage } from '../state/storage';
import { Button } from '../widgets/Button';
import { useDrawerConfirmState } from '../widgets/confirm';
import { Disclosure } from '../widgets/Disclosure';
import { Drawer } from '../widgets/Drawer';
import { EmptyState } from '../widgets/EmptyState';
import { IconCheckCircle, IconPen, IconRefresh, IconSparkles } from '../widgets/icons';
import { Note } from '../widgets/Note';
import { StepBar } from '../widgets/StepBar';
import { TextField } from '../widgets/TextField';
import { BookPlanningCenter } from './BookPlanningCenter';
import BookPlanningDrawer from './BookPlanningDrawer';
import { PlanContextSection } from './PlanContextSection';
import { GenerateButton, PlanStepForm } from './PlanStepForm';
import styles from './PlanWizard.module.css';
import { contextChanges } from './plan-context';
import { OPENING } from './plan-states';
import { StaleSegments } from './StaleSegments';
import { createWizardSession, type WizardSession } from './wizard-session';
import { currentStep, isProductUnsaved, type WizardState } from './wizard-state';

interface NovelPlanWizardProps {
  workspaceId: string;
  onClose: () => void;
  /** The plan has just been finished, or a finished one was changed. */
  onDone?: () => void;
  onOpenChapter?: () => void;
}

/** Plans a new long novel in nine steps, from its positioning to its first chapter. */
export default function NovelPlanWizard(props: NovelPlanWizardProps) {
  return <Wizard key={props.workspaceId} {...props} />;
}

const TOTAL = 9;

/** The finished plan's step that is looked at. */
interface Review {
  readonly step: string;
  readonly assist: boolean;
}

function useWizard({ workspaceId, onDone }: NovelPlanWizardProps) {
  const confirm = useDrawerConfirmState();
  const done = useRef(onDone);
  useEffect(() => {
    done.current = onDone;
  });
  const [session] = useState(() =>
    createWizardSession({
      invoke,
      workspaceId,
      app: useApp.getState,
      ask: confirm.ask,
      storage: pageStorage,
      now: Date.now,
      onDone: () => done.current?.(),
    }),
  );
  const state = useStore(session.store);
  useEffect(() => {
    void session.open();
    return session.close;
  }, [session]);
  useAgentResultWait(state.wait, (mode) => void session.probeWait(mode));
  const [{ genre }] = useBookProfile(workspaceId);
  const library = usePlanPresets();
  const planId = state.plan?.id;
  // biome-ignore lint/correctness/useExhaustiveDependencies: another plan or library offers another choice.
  useEffect(() => session.readChoice(genre), [session, planId, genre, library]);
  return { confirm, session, state };
}

function Wizard(props: NovelPlanWizardProps) {
  const { workspaceId, onClose, onDone, onOpenChapter } = props;
  const { confirm, session, state } = useWizard(props);
  const { plan, loading, busy, title } = state;
  const [review, setReview] = useState<Review | null>(null);
  const [coverOpen, setCoverOpen] = useState(false);
  const workspace = useApp(({ workspaces }) => workspaces.find(({ id }) => id === workspaceId));
  const book = useBooks().books.find(({ id }) => id === workspaceId);
  const name = title.trim() || workspace?.name || '未命名';
  const step = currentStep(plan);
  const space = book && ` · 空间「${book.workspace.name}」 · ${folderText(book.workspace)}`;

  const body = useRef<HTMLDivElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each step is read from its top.
  useEffect(() => {
    body.current?.scrollTo({ top: 0 });
  }, [step?.key]);

  async function requestClose() {
    if (await session.mayClose()) onClose();
  }
  async function addAssistant() {
    const { showToast, setRoute } = useApp.getState();
    if (isProductUnsaved(session.store.getState())) {
      showToast('hint', '本步产物还没保存：先保存，或关闭向导后，再到「设置 → 云端助手」添加助手');
      return;
    }
    if (!(await session.mayClose())) return;
    onClose();
    setRoute('settings');
  }

  return (
    <Drawer
      title="一键成书 · 九步规划"
      subtitle={`《${name}》${space ?? ''} · 共 ${plan?.total ?? TOTAL} 步，产物自动存进设定集`}
      icon={<IconSparkles />}
      size="xl"
      closeLabel="关闭规划"
      confirm={confirm}
      bodyRef={body}
      subhead={
        plan && (
          <Steps
            state={state}
            session={session}
            onReview={(key) =>
              key === OPENING ? onOpenChapter?.() : setReview({ step: key, assist: false })
            }
          />
        )
      }
      footer={
        <>
          <Button onClick={requestClose}>关闭</Button>
          {step && <StepButtons state={state} session={session} />}
        </>
      }
      onClose={requestClose}
    >
      {loading && <EmptyState kind="loading" title="准备中…" />}
      {!loading && !plan && (
        <EmptyState
          kind="failed"
          title="规划没有读出来"
          action={<Button onClick={() => void session.open()}>重试</Button>}
        >
          已经保存的步骤都还在服务端。
        </EmptyState>
      )}
      {!loading && plan && (
        <div className={styles.wizard}>
          {plan.contextWarnings?.map((warning) => (
            <Note key={warning}>{warning}</Note>
          ))}
          <StaleSegments workspaceId={workspaceId} title={name} />
          <TextField
            label="书名"
            placeholder="还不确定可以先留空"
            hint={step ? undefined : '规划已经完成：书名在「编辑书」里改'}
            disabled={busy || !step}
            value={title}
            onChange={session.setTitle}
          />
          <PlanContextSection workspaceId={workspaceId} state={state} session={session} />
          {step ? (
            <PlanStepForm
              workspaceId={workspaceId}
              step={step}
              state={state}
              session={session}
              onAddAssistant={addAssistant}
              onCover={() => setCoverOpen(true)}
            />
          ) : (
            <>
              <section className={styles.done}>
                <IconCheckCircle size={20} />
                <p>
                  <b>九步流程已走完。</b>
                  每项内容和第一章的实际状态见下方清单。可以单独查看、修改或交给助手完善。需要新规划时可以
                  <span>
                    <button type="button" disabled={busy} onClick={() => void session.restart()}>
                      另起一份
                    </button>
                    。
                  </span>
                </p>
              </section>
              <BookPlanningCenter
                workspaceId={workspaceId}
                plan={plan}
                onPlanChange={session.showPlan}
                onOpenChapter={onOpenChapter}
                onSelect={({ key }, assist) => setReview({ step: key, assist })}
              />
              <Disclosure summary="作品资料概览">
                <p className={styles.dim}>世界观和人物来自设定集，地点来自章节结算，故事线来自锚点卡。</p>
                <ResourceDigest workspaceId={workspaceId} />
              </Disclosure>
            </>
          )}
        </div>
      )}
      {coverOpen && (
        <BookCoverDrawer
          workspaceId={workspaceId}
          title={name}
          cloud={workspace?.storageMode === 'cloud'}
          onClose={() => setCoverOpen(false)}
        />
      )}
      {review && (
        <BookPlanningDrawer
          workspaceId={workspaceId}
          bookTitle={name}
          initialStep={review.step}
          initialAssist={review.assist}
          onOpenChapter={onOpenChapter}
          onAddAssistant={addAssistant}
          onClose={() => setReview(null)}
          onChanged={() => void session.reloadPlan().then(onDone)}
        />
      )}
    </Drawer>
  );
}

interface OfWizard {
  state: WizardState;
  session: WizardSession;
}

/** The way through the plan: back to a step that is done, or, at the end, to what each one gave. */
function Steps({ state, session, onReview }: OfWizard & { onReview: (key: string) => void }) {
  const { plan, busy } = state;
  if (!plan) return null;
  const current = currentStep(plan)?.index ?? plan.total;
  const isDone = current === plan.total;
  return (
    <StepBar
      label="规划步骤"
      current={current}
      steps={plan.steps.map(({ title, index }) => ({
        label: title,
        title: isDone ? '查看这一步' : index < current ? '点此回退到这一步重做' : title,
        disabled: busy || index > current,
      }))}
      onPick={(index) => {
        if (isDone) onReview(plan.steps[index]!.key);
        else if (index < current) void session.rewind(index);
      }}
    />
  );
}

function StepButtons({ state, session }: OfWizard) {
  const { plan, busy, product } = state;
  const { contextDirty } = contextChanges(plan, state);
  const isBlank = !product.trim();
  const index = currentStep(plan)?.index ?? 0;
  return (
    <>
      {contextDirty && (
        <Button
          disabled={busy}
          title="参考库 / Skills / 讨论结论有未保存的修改；推进与生成提示词都用已保存的状态，保存后即可继续"
          onClick={() => void session.saveContext()}
        >
          先保存本书资料
        </Button>
      )}
      <Button disabled={busy || contextDirty} onClick={() => void session.skip()}>
        跳过本步
      </Button>
      {index > 0 && (
        <Button
          icon={<IconRefresh size={15} />}
          disabled={busy}
          onClick={() => void session.rewind(index - 1)}
        >
          上一步
        </Button>
      )}
      {isBlank ? (
        <GenerateButton state={state} session={session} />
      ) : (
        <Button
          variant="primary"
          icon={<IconPen size={15} />}
          disabled={busy || contextDirty}
          title={contextDirty ? '先保存本书资源与讨论结论' : undefined}
          onClick={() => void session.save()}
        >
          保存并进入下一步
        </Button>
      )}
    </>
  );
}
