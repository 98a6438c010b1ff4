import { withoutMarkers } from '../../common/jobs/marker';
import type { Annotation, AnnotationReplyEntry } from '../../common/records/annotation';
import { timeOfDay } from '../state/time';
import { Badge } from '../widgets/Badge';
import { Button } from '../widgets/Button';
import { ClampText } from '../widgets/ClampText';
import { MarkdownView } from '../widgets/MarkdownView';
import type { ClampProps } from './AnnotationCard';
import styles from './AnnotationThread.module.css';

const SHOWN = 3;

interface AnnotationThreadProps {
  a: Annotation;
  replies: readonly AnnotationReplyEntry[] | null;
  loading: boolean;
  /** The earlier ones are shown too. */
  all: boolean;
  showAll: () => void;
  clamp: ClampProps;
}

/** The last replies of an annotation, and the way to the earlier ones. */
export function AnnotationThread({ a, replies, loading, all, showAll, clamp }: AnnotationThreadProps) {
  if (!replies?.length) {
    const coming = (loading || replies === null) && (a.replyCount ?? 0) > 0;
    return coming && <p className={styles.late}>加载对话记录中…</p>;
  }
  const hidden = all ? 0 : Math.max(0, replies.length - SHOWN);
  return (
    <div className={styles.thread}>
      {hidden > 0 && (
        <Button size="sm" variant="ghost" onClick={showAll}>
          显示更早的 {hidden} 条回复
        </Button>
      )}
      {replies.slice(hidden).map((reply) => (
        <Reply key={reply.id} reply={reply} clamp={clamp} />
      ))}
    </div>
  );
}

function Reply({ reply, clamp }: { reply: AnnotationReplyEntry; clamp: ClampProps }) {
  const { id, authorKind, body, createdAt } = reply;
  const byAgent = authorKind === 'agent';
  const time = createdAt ? timeOfDay(createdAt) : '';
  return (
    <div className={styles.reply} data-agent={byAgent || undefined}>
      <p className={styles.head}>
        {byAgent ? <Badge tone="accent">云端助手自动回填</Badge> : '👤 审阅回复'} <time>{time}</time>
      </p>
      {byAgent ? (
        <MarkdownView source={body} className={styles.markdown} />
      ) : (
        <ClampText {...clamp(id)} text={withoutMarkers(body)} maxLines={8} />
      )}
    </div>
  );
}
