import { useRef, useState } from 'react';
import { withoutMarkers } from '../../common/jobs/marker';
import type { Annotation } from '../../common/records/annotation';
import { AgentChoiceModal } from '../assistant/AgentChoiceModal';
import { AgentLivePanel } from '../assistant/AgentLivePanel';
import { toast, useApp } from '../state/app-store';
import { invoke } from '../state/request';
import { assistantDisplayText } from '../state/wording';
import { Button } from '../widgets/Button';
import { ClampText } from '../widgets/ClampText';
import { IconButton } from '../widgets/IconButton';
import { useInlineConfirm } from '../widgets/InlineConfirm';
import { IconTrash } from '../widgets/icons';
import styles from './AnnotationCard.module.css';
import { AnnotationDetailDrawer } from './AnnotationDetailDrawer';
import { AnnotationMeta } from './AnnotationMeta';
import { AnnotationReply, useReply } from './AnnotationReply';
import { AnnotationThread } from './AnnotationThread';
import { annotationSteps, isAgentActive, linesText, modelNameOf } from './annotation-model';
import { DELETE_QUESTION, deleteAnnotation } from './delete-annotation';
import { Quote } from './Quote';
import { Stepper } from './Stepper';
import { haveMoved, textNow } from './seen-lines';
import type { LineRange, SeenLines } from './text-editor';
import { useCardActions, useThread } from './use-annotation-card';

interface AnnotationCardProps {
  a: Annotation;
  /** Everything at full length; the card then opens no drawer of its own. */
  detail?: boolean;
  onDeleted?: () => void;
  onChanged?: () => void;
  /** The lines that relocation uses; those selected in the window's editor when absent. */
  selection?: LineRange | null;
  /** Reads the list that shows the card; the open file's when absent. */
  refresh?: () => unknown;
}

/** The texts of a card that can be cut: each finds its toggle again by the id. */
export type ClampProps = (what: string) => {
  readonly expanded: boolean;
  readonly expandId: string;
  readonly onExpand: () => void;
};

interface Dispatch {
  readonly title: string;
  readonly hint?: string;
  readonly confirmText: string;
}

const AGAIN = '重新交给 云端助手';

/** One annotation and everything that can be done with it. */
export function AnnotationCard({
  a,
  detail = false,
  onDeleted,
  onChanged,
  selection,
  refresh,
}: AnnotationCardProps) {
  const { busy, run } = useCardActions(refresh, onChanged);
  const thread = useThread(a);
  const reply = useReply(a, thread, run);
  const [dispatch, setDispatch] = useState<Dispatch | null>(null);
  const [drawerOpen, setDrawerOpen] = useState(false);
  const opener = useRef('');

  const clamp: ClampProps = (what) => {
    const expandId = `${a.id}:${what}`;
    return {
      expanded: detail || drawerOpen,
      expandId,
      onExpand() {
        opener.current = expandId;
        setDrawerOpen(true);
      },
    };
  };
  const closeDrawer = () => {
    setDrawerOpen(false);
    requestAnimationFrame(() => {
      const toggle = document.querySelector<HTMLElement>(`[data-expand-id="${CSS.escape(opener.current)}"]`);
      toggle?.focus();
    });
  };

  const steps = annotationSteps(a);
  const active = isAgentActive(a);
  const open = a.status === 'pending' || a.status === 'waiting_user';
  const card = (
    <article className={styles.card} data-orphaned={a.anchorStatus === 'orphaned' || undefined}>
      <AnnotationMeta a={a} />
      {a.quote && <Quote {...clamp('quote')} text={a.quote} maxLines={3} />}
      <ClampText {...clamp('body')} className={styles.body} text={withoutMarkers(a.body)} maxLines={6} />
      {steps && <Stepper steps={steps} />}
      {a.agentTaskStatus === 'queued' && a.agentError && (
        <p className={styles.note}>上次未成功，正在等待自动重试：{assistantDisplayText(a.agentError)}</p>
      )}
      {a.agentError && open && !active && (
        <div className={styles.failure}>
          <b>
            云端助手处理失败
            {a.agentModel && `（助手：${assistantDisplayText(a.agentModel)}）`}
          </b>
          <ClampText {...clamp('error')} text={assistantDisplayText(a.agentError)} maxLines={2} />
          <Button
            size="sm"
            disabled={busy}
            onClick={() =>
              setDispatch({
                title: '换个助手重新处理',
                hint: `上一轮失败原因：${a.agentError}`,
                confirmText: AGAIN,
              })
            }
          >
            换个助手重试
          </Button>
        </div>
      )}
      {a.agentTaskId && active && <AgentLivePanel taskId={a.agentTaskId} />}
      <AnnotationThread a={a} {...thread} clamp={clamp} />
      <CardActions
        a={a}
        busy={busy}
        run={run}
        selection={selection}
        onDeleted={onDeleted}
        onDispatch={setDispatch}
      />
      <AnnotationReply a={a} busy={busy} reply={reply} />
    </article>
  );

  return (
    <>
      {drawerOpen ? (
        <AnnotationDetailDrawer
          title="批注全文与处理"
          subtitle={`${a.file?.name || a.file?.path || '批注全文'} · ${linesText(a)}`}
          onClose={closeDrawer}
        >
          {card}
        </AnnotationDetailDrawer>
      ) : (
        card
      )}
      {dispatch && (
        <AgentChoiceModal
          workspaceId={a.workspaceId}
          {...dispatch}
          prevModel={a.agentModel}
          onClose={() => setDispatch(null)}
          onConfirm={async ({ executor, model }) => {
            const skillIds = reply.skills.length > 0 ? reply.skills : undefined;
            const name = model ? `（${modelNameOf(model)}）` : '';
            const handed = await run(
              () => invoke('annotation:dispatch', { id: a.id, executor, model, skillIds }),
              `已交给云端助手${name}处理，完成后会提醒你`,
            );
            // The dialog then stays for another try.
            if (!handed) throw new Error('not handed over');
          }}
        />
      )}
    </>
  );
}

interface CardActionsProps {
  a: Annotation;
  busy: boolean;
  run: ReturnType<typeof useCardActions>['run'];
  selection?: LineRange | null;
  onDeleted?: () => void;
  onDispatch: (dispatch: Dispatch) => void;
}

function CardActions({ a, busy, run, selection, onDeleted, onDispatch }: CardActionsProps) {
  const { ask, bar, pending } = useInlineConfirm();
  const selLines = useApp((app) => app.selLines);
  const lines: (LineRange & Partial<SeenLines>) | null = selection === undefined ? selLines : selection;
  const { id, status, updatedAt: ifUnmodifiedSince } = a;
  const idle = !isAgentActive(a);
  const open = status === 'pending' || status === 'waiting_user';

  const setStatus = (next: 'resolved' | 'rejected' | 'pending', done: string) => () =>
    void run(() => invoke('annotation:status', { id, status: next, ifUnmodifiedSince }), done);
  const relocate = () => {
    if (!lines) return;
    if (selection === undefined && useApp.getState().editorDirty) {
      toast('hint', '请先保存正文，再重新定位批注');
      return;
    }
    const { start: startLine, end: endLine } = lines;
    void run(async () => {
      if (haveMoved(lines.text ?? null, await textNow(invoke, a.fileId, lines))) {
        throw new Error('正文刚刚发生变化，请重新选中要批注的行');
      }
      await invoke('annotation:relocate', { id, startLine, endLine, ifUnmodifiedSince });
    }, '已成功重定位锚点');
  };
  const remove = async () => {
    if (!(await ask(DELETE_QUESTION))) return;
    void run(async () => {
      await deleteAnnotation(id);
      onDeleted?.();
    }, '批注已删除');
  };
  const handOff = () =>
    onDispatch(
      a.agentTaskId
        ? { title: AGAIN, hint: '可以换一个助手或执行方式再处理这条批注。', confirmText: AGAIN }
        : { title: '交给云端助手处理', confirmText: '交给云端助手处理' },
    );

  return (
    <>
      <div className={styles.actions}>
        {a.anchorStatus === 'orphaned' && (
          <Button
            size="sm"
            disabled={busy || !lines}
            title={lines ? '将此批注重新锚定至当前选区行' : '请先在文档窗口选中正确的行'}
            onClick={relocate}
          >
            重定位到选区
          </Button>
        )}
        {idle && (open || status === 'resolved') && (
          <Button size="sm" disabled={busy} onClick={handOff}>
            {a.agentTaskId ? AGAIN : '交给 云端助手 处理'}
          </Button>
        )}
        {idle && open && (
          <>
            <Button size="sm" disabled={busy} onClick={setStatus('resolved', '批注已标记为解决')}>
              解决
            </Button>
            <Button size="sm" variant="ghost" disabled={busy} onClick={setStatus('rejected', '批注已驳回')}>
              驳回
            </Button>
          </>
        )}
        {['resolved', 'rejected', 'obsolete'].includes(status) && (
          <Button size="sm" disabled={busy} onClick={setStatus('pending', '批注已重新打开')}>
            重新打开
          </Button>
        )}
        <IconButton
          size="sm"
          label="删除批注"
          tip="删除此批注"
          className={styles.remove}
          disabled={busy || pending}
          onClick={() => void remove()}
        >
          <IconTrash size={14} />
        </IconButton>
      </div>
      {bar}
    </>
  );
}
