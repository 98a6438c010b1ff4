import { useEffect, useState } from 'react';
import type { RevisionEntry } from '../../common/records/node';
import { fmtBytes } from '../state/amounts';
import { useApp } from '../state/app-store';
import { useReadAgain } from '../state/back-online';
import { invoke } from '../state/request';
import { dayAndTime } from '../state/time';
import { Badge } from '../widgets/Badge';
import { Button } from '../widgets/Button';
import { Dialog } from '../widgets/Dialog';
import { EmptyState } from '../widgets/EmptyState';
import styles from './RevisionHistoryModal.module.css';

interface RevisionHistoryModalProps {
  nodeId: string;
  inCloud: boolean;
  /** The revision that the editor shows; 0 when it has none. */
  currentRevNo: number;
  onClose: () => void;
}

export function RevisionHistoryModal({ nodeId, inCloud, currentRevNo, onClose }: RevisionHistoryModalProps) {
  const [revisions, setRevisions] = useState<readonly RevisionEntry[] | null>(null);
  const [failed, setFailed] = useState(false);
  const [attempt, setAttempt] = useState(0);
  useReadAgain(failed, () => setAttempt(attempt + 1));
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new attempt reads the same list again.
  useEffect(() => {
    let shown = true;
    setRevisions(null);
    setFailed(false);
    invoke('revision:list', { nodeId }).then(
      (list) => shown && setRevisions(list.toSorted((a, b) => b.revNo - a.revNo)),
      (error) => {
        if (!shown) return;
        setFailed(true);
        useApp.getState().handleError(error);
      },
    );
    return () => {
      shown = false;
    };
  }, [nodeId, attempt]);

  return (
    <Dialog title="修改记录" width={560} onClose={onClose} footer={<Button onClick={onClose}>关闭</Button>}>
      <p className={styles.note}>
        {!inCloud && '文件内容只保存在托管电脑上，服务端不留历史正文，所以'}这里只能看记录、不能对比或恢复。
      </p>
      {revisions === null && !failed && <EmptyState kind="loading" title="加载中…" />}
      {failed && <EmptyState kind="failed" title="没能读取修改记录" />}
      {revisions?.length === 0 && <EmptyState title="暂无修改记录" />}
      <ul className={styles.list}>
        {revisions?.map((revision) => (
          <li key={revision.id}>
            <div className={styles.row}>
              <Badge tone="accent">rev {revision.revNo}</Badge>
              {revision.revNo === currentRevNo && <Badge tone="ok">当前</Badge>}
              <span>
                {[
                  revision.authorKind === 'agent' ? '🤖 云端助手' : '🧑 人工',
                  dayAndTime(revision.createdAt),
                  fmtBytes(revision.size),
                ].join(' · ')}
              </span>
            </div>
            {revision.commitMessage && <p className={styles.message}>{revision.commitMessage}</p>}
          </li>
        ))}
      </ul>
    </Dialog>
  );
}
