import { withoutMarkers } from '../../common/jobs/marker';
import type { Annotation } from '../../common/records/annotation';
import { openAnnotation } from '../documents/open-annotation';
import { StatusPill } from '../documents/Pill';
import { useApp } from '../state/app-store';
import { Button } from '../widgets/Button';
import { Card } from '../widgets/Card';
import { ClampText } from '../widgets/ClampText';
import styles from './AnnotationFeed.module.css';
import { annotationPlace, timeAgo } from './dashboard-texts';
import type { DashboardData } from './use-dashboard';

type AnnotationFeedProps = Pick<DashboardData, 'feed' | 'feedLoading' | 'feedFailed'> & { now: number };

/** The newest annotations of all spaces that concern the user. */
export function AnnotationFeed({ feed, feedLoading, feedFailed, now }: AnnotationFeedProps) {
  const isEmpty = feed.length === 0;
  return (
    <Card
      title="最近批注"
      hint="与我相关的批注，来自不同空间；点击可打开文件"
      actions={
        <Button size="sm" variant="ghost" onClick={() => useApp.getState().setRoute('reviews')}>
          查看全部 →
        </Button>
      }
    >
      {feedFailed && (
        <p className={styles.note} role="alert">
          批注动态暂时读不到，请刷新后重试。{!isEmpty && '下方显示上次读取的内容。'}
        </p>
      )}
      {isEmpty && !feedFailed && (
        <p className={styles.note}>
          {feedLoading ? '正在读取批注…' : '最近还没有批注。在文档里选中内容就可以添加。'}
        </p>
      )}
      {!isEmpty && (
        <ul className={styles.feed}>
          {feed.map((annotation) => (
            <Item key={annotation.id} annotation={annotation} now={now} />
          ))}
        </ul>
      )}
    </Card>
  );
}

function Item({ annotation, now }: { annotation: Annotation; now: number }) {
  const { workspaceId, status, createdAt, body } = annotation;
  const space = useApp(({ workspaces }) => workspaces.find(({ id }) => id === workspaceId)?.name);
  const { line, full } = annotationPlace(annotation, space);
  return (
    <li className={styles.item}>
      <button
        type="button"
        className={styles.open}
        title={full}
        onClick={() => void openAnnotation(annotation, 'reviews')}
      >
        <StatusPill status={status} />
        <span className={styles.place}>{line}</span>
        <time dateTime={createdAt}>{timeAgo(createdAt, now)}</time>
      </button>
      <ClampText className={styles.body} text={withoutMarkers(body)} maxLines={2} />
    </li>
  );
}
