import { Button } from '../widgets/Button';
import { useInlineConfirmAt } from '../widgets/InlineConfirm';
import { LineCounts, ProposalDiff } from './DiffView';
import styles from './Proposals.module.css';
import { useProposals } from './use-proposals';

/** The changes to one file that wait for approval; nothing when there are none. */
export function ProposalPanel({ nodeId }: { nodeId: string }) {
  const { proposals, open, isBusy, isViewed, toggleDiff, decide } = useProposals({ nodeId }, '已拒绝该提案');
  const { ask, barAt, pending } = useInlineConfirmAt();
  if (proposals.length === 0) return null;

  const reject = async (id: string, shortId: string) => {
    const message = `拒绝提案 ${shortId}？云端助手的这份修改不会应用。`;
    if (await ask(id, { message, okText: '拒绝', danger: true })) await decide(id, 'reject');
  };
  return (
    <section className={styles.panel} aria-label="待审批的修改">
      <h3>待审批的修改（{proposals.length}）</h3>
      <p className={styles.hint}>写入托管电脑上的文件需要本机设备签名，批准前请先展开差异</p>
      {proposals.map(({ proposalId: id, shortId, summary, addedLines, removedLines }) => (
        <div key={id} className={styles.proposal}>
          <p>
            <b>{shortId}</b> {summary || '云端助手修改'}{' '}
            <LineCounts added={addedLines} removed={removedLines} />
          </p>
          <div className={styles.actions}>
            <Button size="sm" onClick={() => void toggleDiff(id)}>
              {open?.id === id ? '收起差异' : '查看差异'}
            </Button>
            <Button
              size="sm"
              variant="primary"
              disabled={!isViewed(id) || isBusy(id)}
              title={isViewed(id) ? undefined : '先查看差异，再批准'}
              onClick={() => void decide(id, 'approve')}
            >
              {isBusy(id) ? '处理中…' : '批准'}
            </Button>
            <Button
              size="sm"
              variant="ghost"
              disabled={isBusy(id) || pending}
              onClick={() => void reject(id, shortId)}
            >
              拒绝
            </Button>
            {!isViewed(id) && <span className={styles.hint}>先点「查看差异」，看过后才能批准</span>}
          </div>
          {barAt(id)}
          {open?.id === id && <ProposalDiff {...open} />}
        </div>
      ))}
    </section>
  );
}
