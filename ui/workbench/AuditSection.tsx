import { chapterAuditPath } from '../../common/chapter-review';
import { previousDraftPath } from '../book/layout';
import { UnreadableResult } from '../book/UnreadableResult';
import { WaitingForResult } from '../book/WaitingForResult';
import { Badge } from '../widgets/Badge';
import { Button } from '../widgets/Button';
import { IconCheck, IconPen, IconSparkles } from '../widgets/icons';
import { FindingRow, ObservationRow } from './FindingRow';
import type { LoopProps } from './Loop';
import styles from './Loop.module.css';
import { Section } from './Section';

const TONE = { bad: 'danger', warn: 'warn', ok: 'ok' } as const;

/** What is wrong with the text, and its revision. */
export function AuditSection({ bench }: LoopProps) {
  const { verdict, hasDraft } = bench;
  return (
    <Section
      step={3}
      title="自检 · 审稿 · 修订"
      actions={verdict && <Badge tone={TONE[verdict.level]}>{verdict.text}</Badge>}
    >
      {!hasDraft && <p className={styles.dim}>草稿落地后，这里会自动出现本机自检结果。</p>}
      <LocalCheck bench={bench} />
      {hasDraft && <AgentAudit bench={bench} />}
      <Revision bench={bench} />
    </Section>
  );
}

type PartProps = Pick<LoopProps, 'bench'>;

function LocalCheck({ bench: { flow } }: PartProps) {
  const { audit, findings, pickedLocal, setPickedLocal, togglePicked } = flow;
  if (!audit) return null;
  const { words, paragraphs, avgSentenceLen, dialogueRatio } = audit.stats;
  return (
    <>
      <p className={styles.figures}>
        <span>{words} 字</span>
        <span>{paragraphs} 段</span>
        <span>平均句长 {avgSentenceLen}</span>
        <span>对话占比 {Math.round(dialogueRatio * 100)}%</span>
        <small>本机自检：不上传、不花助手费用</small>
      </p>
      {findings.length === 0 && (
        <p className={styles.fine}>
          <IconCheck size={14} /> 字数 / 结构 / AI 腔 / 节奏 / 章末都没有发现明显问题。
        </p>
      )}
      {findings.map((finding) => (
        <FindingRow
          key={finding.id}
          f={finding}
          checked={pickedLocal.has(finding.id)}
          onToggle={() => togglePicked(pickedLocal, finding.id, setPickedLocal)}
        />
      ))}
    </>
  );
}

const WaitActions = ({ bench: { flow } }: PartProps) => (
  <>
    <Button size="sm" onClick={() => void flow.settleWait()}>
      立即检查
    </Button>
    <Button size="sm" variant="ghost" onClick={() => void flow.cancelWait()}>
      取消等待
    </Button>
  </>
);

function AgentAudit({ bench }: PartProps) {
  const { flow, auditBlock } = bench;
  const { chapter, awaiting, unreadable, agentAudit, pickedAgent, setPickedAgent, togglePicked } = flow;
  const earlier = flow.auditReviewNeeded ? (flow.lastAudit?.observations ?? []) : [];
  return (
    <div className={styles.part}>
      <h3>
        云端助手 审稿 <small>连续性 / 人设 / 伏笔 / 设定 / 节奏（需要理解剧情的部分）</small>
      </h3>
      <UnreadableResult reason={unreadable || undefined} onRewrite={flow.askToRewrite} />
      {awaiting === 'audit' ? (
        <WaitingForResult
          workspaceId={bench.workspaceId}
          record={flow.asked}
          actions={<WaitActions bench={bench} />}
        >
          审稿提示词已填入本机助手，<b>按发送</b>。云端助手 把意见写进{' '}
          <code>{chapterAuditPath(chapter)}</code>
          ，这里自动读回。
        </WaitingForResult>
      ) : (
        <div>
          <Button
            icon={<IconSparkles size={15} />}
            disabled={auditBlock !== ''}
            title={auditBlock || undefined}
            onClick={() => void flow.handoffAudit()}
          >
            {agentAudit ? '重新审稿' : '交给云端助手 审稿'}
          </Button>
        </div>
      )}
      {agentAudit?.observations.length === 0 && (
        <p className={styles.fine}>
          <IconCheck size={14} /> 云端助手 审稿：没有发现问题。
        </p>
      )}
      {agentAudit?.observations.map((observation, index) => (
        <ObservationRow
          // biome-ignore lint/suspicious/noArrayIndexKey: an observation is known by its place.
          key={index}
          o={observation}
          checked={pickedAgent.has(index)}
          onToggle={() => togglePicked(pickedAgent, index, setPickedAgent)}
        />
      ))}
      {earlier.length > 0 && <p className={styles.dim}>上次审稿的意见（针对改动前的正文）</p>}
      {earlier.map((observation, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: an observation is known by its place.
        <ObservationRow key={index} o={observation} />
      ))}
    </div>
  );
}

function Revision({ bench }: PartProps) {
  const { flow, saveFirst } = bench;
  const picked = flow.pickedLocal.size + flow.pickedAgent.size;
  return (
    <div className={styles.part}>
      {flow.awaiting === 'revise' ? (
        <WaitingForResult
          workspaceId={bench.workspaceId}
          record={flow.asked}
          actions={<WaitActions bench={bench} />}
        >
          修订提示词已填入本机助手，<b>按发送</b>。改完会自动重新自检。
        </WaitingForResult>
      ) : (
        <div className={styles.action}>
          <Button
            variant="primary"
            icon={<IconPen size={15} />}
            disabled={!flow.hostedByMe || saveFirst || picked === 0}
            onClick={() => void flow.handoffRevise()}
          >
            按勾选的 {picked} 条意见修订
          </Button>
          <p className={styles.dim}>改之前会备份到「{previousDraftPath(flow.chapter)}」</p>
        </div>
      )}
    </div>
  );
}
