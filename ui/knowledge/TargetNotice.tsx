import { useApp } from '../state/app-store';
import type { KnowledgePage } from './KnowledgeCenter';
import { Notice } from './Notice';
import styles from './TargetNotice.module.css';
import { useCenter } from './use-center';

interface TargetNoticeProps {
  page: KnowledgePage;
  /** Looks for the book's settings again. */
  onRetry: () => void;
}

/** What keeps the page from showing what another page asked for. */
export function TargetNotice({ page: { center, changes }, onRetry }: TargetNoticeProps) {
  const { acting, message, mode } = useCenter(center, 'acting', 'message', 'mode');
  const waiting = useApp((app) => app.knowledgeTarget !== null);
  const dropTarget = () => useApp.getState().clearKnowledgeTarget();
  return (
    <div className={styles.target}>
      {mode !== 'read' && waiting && (
        <Notice action="留在当前条目" onAction={dropTarget}>
          请先保存或取消当前编辑，再打开所选设定。
        </Notice>
      )}
      {message === 'missing' && (
        <Notice action="新建本书设定集" disabled={acting} onAction={() => void changes.createCanon()}>
          这本书还没有设定集。可新建后手写设定，也可通过九步规划或章节结算创建。
        </Notice>
      )}
      {message === 'entry-missing' && <Notice>这条设定已不在当前设定集中，请从列表选择其他条目。</Notice>}
      {message === 'failed' && (
        <Notice alert action="重试打开设定集" onAction={onRetry}>
          暂时读不到这本书的设定集，请重试。
        </Notice>
      )}
    </div>
  );
}
