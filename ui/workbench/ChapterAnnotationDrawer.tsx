import { useEffect, useRef } from 'react';
import { nameOf } from '../../common/paths';
import { AnnotationCard } from '../documents/AnnotationCard';
import { isAgentActive } from '../documents/annotation-model';
import { ProposalPanel } from '../documents/ProposalPanel';
import type { LineRange } from '../documents/text-editor';
import { useApp } from '../state/app-store';
import { assistantDisplayText } from '../state/wording';
import { Badge } from '../widgets/Badge';
import { Button } from '../widgets/Button';
import { IconChat } from '../widgets/icons';
import { Note } from '../widgets/Note';
import { AnnotationComposer } from './AnnotationComposer';
import styles from './ChapterAnnotationDrawer.module.css';
import { useChapterAnnotations } from './chapter-annotations';
import { useAnnotationForm } from './use-annotation-form';

export interface ChapterAnnotationDrawerProps {
  workspaceId: string;
  /** The chapter's file in the catalogue. */
  nodeId: string;
  path: string;
  selection: LineRange | null;
  /** The selected text. */
  quote: string;
  /** The chapter as it was saved when the selection was made. */
  savedDraft: string;
  /** What is selected still stands there, saved. */
  selectionCurrent: boolean;
  onSelectionDone: () => void;
  /** Replaces the selected text; false when it no longer stands there. */
  onModify?: (replacement: string) => boolean;
}

/** The annotations of a chapter beside its text. Give it a key of workspace, chapter and file. */
export function ChapterAnnotationDrawer(props: ChapterAnnotationDrawerProps) {
  const { nodeId, path, selection, quote, selectionCurrent } = props;
  const list = useChapterAnnotations(nodeId);
  const form = useAnnotationForm(props, list.refresh);
  const isOnline = useApp((app) => app.wsState === 'online');
  const activities = useApp((app) => app.agentActivities);
  const panel = useRef<HTMLElement>(null);
  const { start, end } = selection ?? {};
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new selection is written on at the top.
  useEffect(() => {
    if (start) panel.current?.scrollTo({ top: 0 });
  }, [start, end, quote]);
  return (
    <section ref={panel} className={styles.panel} aria-label="正文批注与处理">
      <header className={styles.head}>
        <h2>
          <IconChat size={15} /> 正文批注
        </h2>
        {list.isActive && <Badge tone="accent">助手处理中</Badge>}
        <p title={path}>
          {nameOf(path) || path} · {selection ? `第 ${start}-${end} 行` : '本章全部批注'}
        </p>
      </header>
      <AnnotationComposer {...props} form={form} />
      <section className={styles.list} aria-label="本章批注列表">
        <header>
          <h3>
            <IconChat size={14} /> 本章批注 {list.total !== null && <Badge>{list.total}</Badge>}
          </h3>
          {list.isActive && (
            <span className={styles.dim} role="status">
              {isOnline ? '进度会自动更新' : '连接未就绪，显示最近一次状态'}
            </span>
          )}
        </header>
        <ProposalPanel nodeId={nodeId} />
        {list.loading && <p className={styles.dim}>正在读取批注…</p>}
        {list.error && (
          <Note
            action={
              <Button size="sm" onClick={list.retry}>
                重试
              </Button>
            }
          >
            {assistantDisplayText(list.error)}
          </Note>
        )}
        {!list.loading && !list.error && list.items.length === 0 && (
          <p className={styles.dim}>还没有批注。</p>
        )}
        {list.items.map((annotation) => (
          <div key={annotation.id}>
            <AnnotationCard
              a={annotation}
              selection={selectionCurrent ? selection : null}
              refresh={list.refresh}
            />
            {isAgentActive(annotation) && !activities[annotation.agentTaskId ?? ''] && (
              <p className={styles.dim}>暂无实时执行明细，上方阶段显示已收到的任务状态。</p>
            )}
          </div>
        ))}
        {list.hasMore && <Button onClick={list.loadMore}>加载更多批注</Button>}
      </section>
    </section>
  );
}
