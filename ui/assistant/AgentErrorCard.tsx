import { useEffect, useState } from 'react';
import type { AgentFailure, FailureAction, FailureKind } from '../../common/agent/failure';
import { copyText } from '../state/copy-text';
import { assistantDisplayText } from '../state/wording';
import { Button } from '../widgets/Button';
import { IconButton } from '../widgets/IconButton';
import { IconAlert, IconClose } from '../widgets/icons';
import styles from './AgentErrorCard.module.css';

/** Trouble that passes by itself. */
const TEMPORARY: readonly FailureKind[] = [
  'rate_limit',
  'overloaded',
  'server',
  'network',
  'timeout',
  'interrupted',
];

const LABEL: Readonly<Record<FailureAction, string>> = {
  retry: '重试',
  switchModel: '换个助手',
  settings: '去设置',
  newChat: '新对话继续',
};

const COPIED_MS = 1_600;

interface AgentErrorCardProps {
  failure: AgentFailure;
  /** The stored error text, for a failure without details of its own. */
  content: string;
  canRetry: boolean;
  onAction: (action: FailureAction) => void;
  onDismiss: () => void;
}

/** A turn that failed, and the ways out. */
export function AgentErrorCard({ failure, content, canRetry, onAction, onDismiss }: AgentErrorCardProps) {
  const [open, setOpen] = useState(false);
  const { kind, title, hint } = failure;
  const detail = failure.detail || content;
  const actions = failure.actions.includes('retry')
    ? failure.actions
    : [...failure.actions, 'retry' as const];
  return (
    <div role="alert" className={styles.card} data-kind={kind} data-passing={TEMPORARY.includes(kind)}>
      <div className={styles.head}>
        <IconAlert />
        <div className={styles.words}>
          <b>{assistantDisplayText(title)}</b>
          {hint && <p>{assistantDisplayText(hint)}</p>}
        </div>
        <IconButton size="sm" label="关闭错误提示" onClick={onDismiss}>
          <IconClose size={14} />
        </IconButton>
      </div>
      <div className={styles.actions}>
        {actions.map((action, at) => {
          const blocked = action === 'retry' && !canRetry;
          return (
            <Button
              key={action}
              size="sm"
              variant={at === 0 ? 'primary' : 'secondary'}
              disabled={blocked}
              title={blocked ? '正在执行，或没有可用的助手' : undefined}
              onClick={() => onAction(action)}
            >
              {LABEL[action]}
            </Button>
          );
        })}
        <span className={styles.gap} />
        {detail && (
          <Button size="sm" variant="ghost" aria-expanded={open} onClick={() => setOpen(!open)}>
            {open ? '收起详情' : '展开详情'}
          </Button>
        )}
        <CopyButton text={[title, hint, detail].filter(Boolean).join('\n\n')} />
      </div>
      {open && <pre className={styles.detail}>{assistantDisplayText(detail)}</pre>}
    </div>
  );
}

function CopyButton({ text }: { text: string }) {
  const [copied, setCopied] = useState(false);
  useEffect(() => {
    if (!copied) return;
    const timer = setTimeout(() => setCopied(false), COPIED_MS);
    return () => clearTimeout(timer);
  }, [copied]);
  return (
    <Button size="sm" variant="ghost" onClick={async () => setCopied(await copyText(text))}>
      {copied ? '已复制' : '复制'}
    </Button>
  );
}

/** A turn that the user stopped. */
export const StoppedLine = ({ canRetry, onRetry }: { canRetry: boolean; onRetry: () => void }) => (
  <div className={styles.stopped} role="status">
    已停止本轮
    <Button size="sm" disabled={!canRetry} onClick={onRetry}>
      重新发送
    </Button>
  </div>
);
