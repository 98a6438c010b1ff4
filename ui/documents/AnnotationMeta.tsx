import type { Annotation } from '../../common/records/annotation';
import { useApp } from '../state/app-store';
import { Badge } from '../widgets/Badge';
import styles from './AnnotationMeta.module.css';
import { linesText, statusPill } from './annotation-model';
import { Pill } from './Pill';

/** State, author and place of an annotation. */
export function AnnotationMeta({ a }: { a: Annotation }) {
  const editedNow = useApp((app) => app.isAnnotationBeingEdited(a.id));
  const { text, tone } = statusPill(a.status);
  return (
    <header className={styles.meta}>
      <Pill tone={tone}>{text}</Pill>
      {a.anchorStatus === 'orphaned' && <Pill tone="attention">位移游离</Pill>}
      {a.anchorStatus === 'shifted' && <Badge tone="accent">已自适重定位</Badge>}
      {a.priority === 'urgent' && <Pill tone="rejected">紧急</Pill>}
      {editedNow && (
        <Badge tone="accent" title="另一位协作者（或其他设备 / 云端助手）正在编辑这条批注，提交前建议先看看">
          ✍️ 协作者正在编辑
        </Badge>
      )}
      <span className={styles.author}>
        {a.authorKind === 'agent' ? '🤖 云端助手' : `👤 ${a.creator?.nickname || '审阅人'}`}
      </span>
      <span className={styles.lines}>{linesText(a)}</span>
    </header>
  );
}
