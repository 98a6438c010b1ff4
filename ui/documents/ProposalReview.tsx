import { useWriteWorkspace } from '../book/book-state';
import { Badge } from '../widgets/Badge';
import { Button } from '../widgets/Button';
import { EmptyState } from '../widgets/EmptyState';
import { useInlineConfirmAt } from '../widgets/InlineConfirm';
import { IconCheckCircle, IconRefresh } from '../widgets/icons';
import { timeAgoText } from './annotation-model';
import { LineCounts, ProposalDiff } from './DiffView';
import styles from './Proposals.module.css';
import { useProposals } from './use-proposals';

/** The changes of the written book that wait for approval. */
export function ProposalReview() {
  const workspaceId = useWriteWorkspace().workspaceId ?? undefined;
  const { proposals, loading, failed, open, isBusy, isViewed, load, toggleDiff, decide } = useProposals(
    { workspaceId },
    '已驳回该提案',
  );
  const { ask, barAt, pending } = useInlineConfirmAt();
  if (loading) return <EmptyState kind="loading" title="正在读取待审批提案…" />;
  if (proposals.length === 0 && failed) {
    return (
      <EmptyState
        kind="failed"
        title="没能读取待审批提案"
        action={<Button onClick={() => void load(true)}>重试</Button>}
      />
    );
  }
  if (proposals.length === 0) {
    return (
      <EmptyState icon={<IconCheckCircle size={22} />} title="没有待审批的修改">
        云端助手改的是托管电脑上的真实文件，产出的修改会先停在「待审批」。 当前空间没有等待处理的提案 ——
        有新的会自动出现在这里。
      </EmptyState>
    );
  }

  const reject = async (id: string, shortId: string) => {
    const question = {
      title: `驳回提案 ${shortId}？`,
      message: '云端助手的这份修改不会写入托管电脑上的文件。',
      okText: '驳回',
      danger: true,
    };
    if (await ask(id, question)) await decide(id, 'reject');
  };
  return (
    <div className={styles.review}>
      <div className={styles.intro}>
        <p>
          <b>写入托管电脑上的文件需要本机设备签名。</b>
          <br />
          批准前请先展开差异看过改动 —— 你的签名只覆盖你真正看过的那份差异，托管电脑会据此校验后再写入。
        </p>
        <Button
          size="sm"
          icon={<IconRefresh size={14} />}
          title="刷新待审批列表"
          onClick={() => void load(true)}
        >
          刷新
        </Button>
      </div>
      {proposals.map(({ proposalId: id, shortId, summary, path, addedLines, removedLines, createdAt }) => (
        <article key={id} className={styles.card}>
          <p>
            <b>{shortId}</b> {summary || '云端助手的修改'} <Badge tone="warn">待审批</Badge>
          </p>
          <p className={styles.place}>
            <span title={path}>{path}</span>
            <LineCounts added={addedLines} removed={removedLines} />
            <time>{timeAgoText(createdAt)}</time>
          </p>
          <div className={styles.actions}>
            {!isViewed(id) && <span className={styles.hint}>先展开差异，看过之后才能批准</span>}
            <Button size="sm" disabled={isBusy(id)} onClick={() => void toggleDiff(id)}>
              {open?.id === id ? '收起差异' : '查看差异'}
            </Button>
            <Button
              size="sm"
              variant="danger"
              disabled={isBusy(id) || pending}
              onClick={() => void reject(id, shortId)}
            >
              驳回
            </Button>
            <Button
              size="sm"
              variant="primary"
              disabled={!isViewed(id) || isBusy(id)}
              title={isViewed(id) ? undefined : '先查看差异，再批准'}
              onClick={() => void decide(id, 'approve')}
            >
              {isBusy(id) ? '处理中…' : '批准并写入'}
            </Button>
          </div>
          {barAt(id)}
          {open?.id === id && <ProposalDiff {...open} />}
        </article>
      ))}
    </div>
  );
}
