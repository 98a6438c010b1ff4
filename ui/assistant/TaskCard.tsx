import type { ReactNode } from 'react';
import type { AgentTask } from '../../common/records/task';
import { localTime } from '../state/time';
import { assistantDisplayText } from '../state/wording';
import { Badge } from '../widgets/Badge';
import { Button } from '../widgets/Button';
import { IconAlert, IconCheck, IconClock, IconClose } from '../widgets/icons';
import { MarkdownView } from '../widgets/MarkdownView';
import { Spinner } from '../widgets/Spinner';
import { AgentLivePanel } from './AgentLivePanel';
import styles from './TaskCard.module.css';
import {
  groupOf,
  isCancelled,
  isDone,
  isFailed,
  isFinished,
  isProcessing,
  isQueued,
  shortIdOf,
  taskBadge,
} from './tasks';

interface TaskCardProps {
  task: AgentTask;
  /** What is asked about this task now. */
  question: ReactNode;
  onRetry: () => void;
  onCancel: () => void;
  onOpen: () => void;
  onDelete: () => void;
}

const LOOK = {
  pending: { tone: undefined, icon: <IconClock size={12} /> },
  processing: { tone: 'accent', icon: <Spinner size={11} /> },
  completed: { tone: 'ok', icon: <IconCheck size={12} /> },
  failed: { tone: 'danger', icon: <IconAlert size={12} /> },
  cancelled: { tone: undefined, icon: <IconClose size={12} /> },
} as const;

export function TaskCard({ task, question, onRetry, onCancel, onOpen, onDelete }: TaskCardProps) {
  const { filePath, lines } = task;
  const group = groupOf(task);
  return (
    <article className={styles.card} data-state={group}>
      <header className={styles.head}>
        <b>#{shortIdOf(task)}</b>
        <span className={styles.path} title={filePath}>
          {filePath}
        </span>
        {lines && <span className={styles.dim}>第 {lines} 行</span>}
        <ExecutorPill task={task} />
        <PriorityPill priority={task.priority} />
        <span className={styles.state}>{group && <Badge {...LOOK[group]}>{taskBadge(task)}</Badge>}</span>
      </header>
      <TaskBody task={task} />
      <footer className={styles.foot}>
        <Facts task={task} />
        <span className={styles.buttons}>
          {(isFailed(task) || isCancelled(task)) && (
            <Button size="sm" title="重新将任务放入待执行队列（可换型号）" onClick={onRetry}>
              重新派发
            </Button>
          )}
          {isQueued(task) && (
            <Button size="sm" title="取消此任务" onClick={onCancel}>
              取消排队
            </Button>
          )}
          <Button size="sm" title="打开该文档的批注窗口" onClick={onOpen}>
            前往文档
          </Button>
          {isFinished(task) && (
            <Button
              size="sm"
              variant="ghost"
              title="删除这条任务历史记录（不影响批注本身）"
              onClick={onDelete}
            >
              删除
            </Button>
          )}
        </span>
      </footer>
      {question}
    </article>
  );
}

function ExecutorPill({ task: { executor, resolvedModel, modelName } }: { task: AgentTask }) {
  if (executor === 'cloud') {
    const model = assistantDisplayText(resolvedModel || modelName || '');
    return <Badge title={model || '自动选择助手'}>{model ? `云端 · ${model}` : '云端'}</Badge>;
  }
  if (executor !== 'desktop') return null;
  const model = assistantDisplayText(modelName ?? '');
  return <Badge title="由主设备上内嵌的 Orvik 执行">{model ? `云端助手 · ${model}` : '云端助手'}</Badge>;
}

function PriorityPill({ priority }: { priority: string | undefined }) {
  if (!priority || priority === 'normal') return null;
  if (priority === 'urgent') return <Badge tone="danger">紧急</Badge>;
  return <Badge tone="warn">{priority === 'high' ? '高优' : priority}</Badge>;
}

function TaskBody({ task }: { task: AgentTask }) {
  const { id, resultSummary, lastError, errorCode, attempts = 0, nextRetryAt } = task;
  return (
    <>
      {resultSummary && (
        <div className={styles.result}>
          <b>执行回填结果：</b>
          <MarkdownView source={resultSummary} className="md-compact" />
        </div>
      )}
      {lastError && (
        <div className={styles.error} data-past={isDone(task) || undefined}>
          <b>
            {isDone(task) ? '此前尝试未成功（本次已完成）：' : '执行异常说明：'}
            {errorCode && `[${errorCode}]`}
          </b>
          <p>{assistantDisplayText(lastError)}</p>
        </div>
      )}
      {isProcessing(task) && (
        <>
          <p className={styles.dim}>云端助手正在分析批注要求、改写对应内容并提交版本…</p>
          <AgentLivePanel taskId={id} />
        </>
      )}
      {isQueued(task) && !resultSummary && !lastError && (
        <p className={styles.dim}>批注任务已排入执行流，等待主设备上的云端助手领取写回。</p>
      )}
      {isQueued(task) && attempts > 0 && (
        <p className={styles.dim}>
          {nextRetryAt ? `预计 ${localTime(nextRetryAt)} 后自动重试。` : '正在等待自动重试。'}
        </p>
      )}
    </>
  );
}

function Facts({ task: { createdAt, durationMs, attempts = 0, maxAttempts } }: { task: AgentTask }) {
  return (
    <span className={styles.facts}>
      <span>创建时间: {createdAt ? localTime(createdAt) : '刚才'}</span>
      {(durationMs ?? 0) > 0 && <span>耗时: {((durationMs ?? 0) / 1000).toFixed(1)}s</span>}
      <span>
        失败次数: {attempts}
        {maxAttempts ? ` / ${maxAttempts}` : '（不限）'}
      </span>
    </span>
  );
}
