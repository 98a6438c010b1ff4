import { withoutMarkers } from '../../common/jobs/marker';
import type { Annotation } from '../../common/records/annotation';
import { useApp } from '../state/app-store';
import { Badge } from '../widgets/Badge';
import { Button } from '../widgets/Button';
import { ClampText } from '../widgets/ClampText';
import { IconButton } from '../widgets/IconButton';
import { useInlineConfirm } from '../widgets/InlineConfirm';
import { IconTrash } from '../widgets/icons';
import { DELETE_QUESTION, deleteAnnotation } from './delete-annotation';
import { StatusPill } from './Pill';
import { Quote } from './Quote';
import styles from './ReviewCard.module.css';
import { cardLines } from './review-list';

interface ReviewCardProps {
  a: Annotation;
  withWorkspace: boolean;
  onOpen: () => void;
  onDetail: () => void;
  onDeleted: () => void;
}

/** One annotation of the stream; a press anywhere on it opens its file. */
export function ReviewCard({ a, withWorkspace, onOpen, onDetail, onDeleted }: ReviewCardProps) {
  const space = useApp((app) => app.workspaces.find(({ id }) => id === a.workspaceId)?.name ?? a.workspaceId);
  const { ask, bar, pending } = useInlineConfirm();
  const path = a.file?.path || '正文文件';
  const open = a.status === 'pending' || a.status === 'waiting_user';

  const remove = async () => {
    if (!(await ask(DELETE_QUESTION))) return;
    const { showToast, handleError } = useApp.getState();
    try {
      await deleteAnnotation(a.id);
      onDeleted();
      showToast('ok', '批注已删除');
    } catch (error) {
      handleError(error);
    }
  };
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: a pointer's short way; the keyboard has 「定位到文档」.
    <article className={styles.card} onClick={onOpen}>
      <header className={styles.head}>
        <b title={path}>{path}</b>
        <span>{cardLines(a)}</span>
        {withWorkspace && <Badge title="所属空间">{space}</Badge>}
        <StatusPill status={a.status} />
        <IconButton
          size="sm"
          label="删除批注"
          tip="删除此批注"
          disabled={pending}
          onClick={(event) => {
            event.stopPropagation();
            void remove();
          }}
        >
          <IconTrash size={14} />
        </IconButton>
      </header>
      {bar}
      {a.quote && <Quote text={a.quote} maxLines={2} expanded={false} onExpand={onDetail} />}
      <ClampText
        className={styles.body}
        text={withoutMarkers(a.body)}
        maxLines={3}
        expanded={false}
        onExpand={onDetail}
      />
      {a.agentError && open && (
        <p className={styles.failure}>云端助手处理失败，打开文件后可在批注卡片上换个助手重试</p>
      )}
      <footer className={styles.foot}>
        <span>
          {a.authorKind === 'agent' ? '🤖' : '👤'} {a.creator?.nickname || '审阅者'}
        </span>
        {a.assignedTo != null && <span>指派给 🤖 云端助手</span>}
        <Button
          size="sm"
          onClick={(event) => {
            event.stopPropagation();
            onDetail();
          }}
        >
          查看 / 回复
        </Button>
        <Button
          size="sm"
          onClick={(event) => {
            event.stopPropagation();
            onOpen();
          }}
        >
          定位到文档
        </Button>
      </footer>
    </article>
  );
}
