import { useEffect, useRef, useState } from 'react';
import { codeOf } from '../../common/errors';
import type {
  Annotation,
  AnnotationReplyEntry,
  AnnotationReplyResult,
} from '../../common/records/annotation';
import { useApp } from '../state/app-store';
import { BACKGROUND, invoke } from '../state/request';
import { assistantDisplayText } from '../state/wording';
import { agentSkipText, isAgentActive, modelNameOf } from './annotation-model';

export type Work = () => Promise<unknown>;

/** Runs a card's actions one at a time, and reads the list anew after each. Answers whether it succeeded. */
export function useCardActions(
  refresh: (() => Promise<unknown> | unknown) | undefined,
  onChanged?: () => void,
) {
  const [busy, setBusy] = useState(false);
  const running = useRef(false);
  const run = async (work: Work, done: string | (() => string)): Promise<boolean> => {
    if (running.current) return false;
    running.current = true;
    const { refreshAnnotations, showToast, handleError } = useApp.getState();
    const reload = async () => {
      await (refresh ? refresh() : refreshAnnotations());
      onChanged?.();
    };
    setBusy(true);
    try {
      await work();
      await reload();
      showToast('ok', typeof done === 'string' ? done : done());
      return true;
    } catch (error) {
      if (codeOf(error) !== 'ANNOTATION_CONFLICT') {
        handleError(error);
        return false;
      }
      await reload();
      showToast('hint', '这条批注刚被他人（或其他设备 / 云端助手）修改，已刷新为最新内容，请核对后重试');
      return false;
    } finally {
      running.current = false;
      setBusy(false);
    }
  };
  return { busy, run };
}

/** The replies of an annotation; null while they are unknown. */
export function useThread({ id, replyCount = 0, status, updatedAt, agentTaskId }: Annotation) {
  const [replies, setReplies] = useState<readonly AnnotationReplyEntry[] | null>(
    replyCount === 0 ? [] : null,
  );
  const [loading, setLoading] = useState(false);
  const [all, setAll] = useState(false);
  const wanted = replyCount > 0 || status === 'resolved' || status === 'waiting_user' || Boolean(agentTaskId);
  // biome-ignore lint/correctness/useExhaustiveDependencies: any change of the record may have brought a reply.
  useEffect(() => {
    if (!wanted) return;
    let shown = true;
    setLoading(true);
    invoke('annotation:get', { id }, BACKGROUND)
      .then(
        (annotation) => shown && setReplies(annotation.replies ?? []),
        () => shown && setReplies((before) => before ?? []),
      )
      .finally(() => shown && setLoading(false));
    return () => {
      shown = false;
    };
  }, [id, wanted, replyCount, status, updatedAt, agentTaskId]);
  return { replies, loading, all, setReplies, showAll: () => setAll(true) };
}

const PING_MS = 5_000;

/** Tells the others while a reply is being typed. */
export function useTypingPresence(workspaceId: string, annotationId: string, typing: boolean): void {
  useEffect(() => {
    if (!typing) return;
    const ping = (editing: boolean) => {
      const presence = { workspaceId, annotationId, editing };
      invoke('annotation:editing-ping', presence, BACKGROUND).catch(() => {});
    };
    ping(true);
    const timer = setInterval(ping, PING_MS, true);
    return () => {
      clearInterval(timer);
      ping(false);
    };
  }, [workspaceId, annotationId, typing]);
}

/** Whether a reply lets the assistant go on with its work. */
export const canContinue = (annotation: Annotation): boolean =>
  Boolean(annotation.agentTaskId) &&
  ['pending', 'waiting_user', 'resolved'].includes(annotation.status) &&
  !isAgentActive(annotation);

/** The question that a reply answers: the assistant's last one. */
export const answeredReply = (
  { status }: Pick<Annotation, 'status'>,
  replies: readonly AnnotationReplyEntry[] | null,
): string | undefined =>
  status === 'waiting_user' ? replies?.findLast(({ authorKind }) => authorKind === 'agent')?.id : undefined;

/** Whether a reply whose answer was lost is in the thread all the same: it must not be sent twice. */
export async function hasArrived(
  { id, body }: { readonly id: string; readonly body: string },
  known: readonly AnnotationReplyEntry[] | null,
  error: unknown,
): Promise<boolean> {
  if (!known || !['TIMEOUT', 'NETWORK'].includes(codeOf(error) ?? '')) return false;
  const { replies = [] } = await invoke('annotation:get', { id }, BACKGROUND).catch(() => ({}) as Annotation);
  const seen = new Set(known.map((reply) => reply.id));
  return replies.some(
    (reply) => reply.authorKind !== 'agent' && !seen.has(reply.id) && reply.body.trim() === body.trim(),
  );
}

/** The assistant chosen for the next round. */
export interface NextModel {
  readonly key: string;
  readonly label: string | null;
}

/** The model's part of a label "provider · model". */
export const nextModelName = ({ key, label }: NextModel): string =>
  assistantDisplayText(label?.split('·').at(-1)?.trim() || modelNameOf(key));

export function repliedText(
  { redispachedTaskId, dispatchSkipReason }: AnnotationReplyResult,
  next: NextModel | null,
): string {
  if (redispachedTaskId) {
    return next
      ? `已回复，云端助手正在改用 ${nextModelName(next)} 继续处理`
      : '已回复，云端助手正在按你的回复继续修改';
  }
  if (dispatchSkipReason === 'agent_busy') {
    return '已回复。云端助手正在处理上一轮，处理完会接着按这条回复继续';
  }
  return dispatchSkipReason ? `已回复，但未交给云端助手：${agentSkipText(dispatchSkipReason)}` : '已回复';
}
