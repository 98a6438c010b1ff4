import { useState } from 'react';
import { reasonOf } from '../../common/errors';
import type { AgentTask } from '../../common/records/task';
import { toast, useApp } from '../state/app-store';
import { invoke } from '../state/request';
import { Button } from '../widgets/Button';
import { Chip, ChipGroup } from '../widgets/Chip';
import { EmptyState } from '../widgets/EmptyState';
import { InfiniteMore } from '../widgets/InfiniteMore';
import type { useInlineConfirmAt } from '../widgets/InlineConfirm';
import { IconRefresh } from '../widgets/icons';
import { type AgentChoice, AgentChoiceModal } from './AgentChoiceModal';
import { goTo } from './go-to';
import { TaskCard } from './TaskCard';
import styles from './TaskStream.module.css';
import { emptyTitle, FILTERS, listTasks, shortIdOf, type TaskFilter } from './tasks';

export interface CenterListProps {
  confirm: ReturnType<typeof useInlineConfirmAt>;
  reload: () => Promise<void>;
}

/** Which tasks are shown, and how many of them. */
interface TaskView {
  readonly filter: TaskFilter;
  readonly count: number;
}

interface TaskStreamProps extends CenterListProps {
  view: TaskView;
  onView: (view: TaskView) => void;
  tasks: readonly AgentTask[];
  failed: boolean;
  loading: boolean;
}

const PAGE = 20;
export const ALL_TASKS: TaskView = { filter: 'all', count: PAGE };

async function openDocument({ nodeId }: AgentTask) {
  const node = nodeId && (await invoke('node:get', { id: nodeId }).catch(() => null));
  if (node) await useApp.getState().openFile(node);
  else goTo('workspaces');
}

/** The annotations that were handed to an assistant, and what became of them. */
export function TaskStream({ tasks, failed, loading, view, onView, confirm, reload }: TaskStreamProps) {
  const { filter, count } = view;
  const [again, setAgain] = useState<AgentTask | null>(null);
  const kept = listTasks(tasks, filter);

  /** Asks beside the task, then does it, and says how it went. */
  async function change(
    task: AgentTask,
    question: Parameters<typeof confirm.ask>[1],
    channel: 'agent:task-cancel' | 'agent:task-delete',
    [done, failure]: readonly [string, string],
  ) {
    if (!(await confirm.ask(task.id, question))) return;
    try {
      await invoke(channel, { id: task.id });
    } catch (error) {
      return toast('err', `${failure}: ${reasonOf(error, String(error))}`);
    }
    toast('ok', done);
    await reload();
  }
  const cancel = (task: AgentTask) =>
    change(
      task,
      { message: '取消这个排队中的任务？', okText: '取消任务', cancelText: '不取消' },
      'agent:task-cancel',
      ['任务已取消', '取消失败'],
    );
  const remove = (task: AgentTask) =>
    change(
      task,
      {
        message: '删除这条任务记录？删除后不可恢复（不影响批注本身，之后仍可重新交给云端助手）。',
        okText: '删除',
        danger: true,
      },
      'agent:task-delete',
      ['任务记录已删除', '删除失败'],
    );

  async function retry({ id }: AgentTask, { executor, model }: AgentChoice) {
    try {
      await invoke('agent:task-retry', { id, executor, model });
    } catch (error) {
      toast('err', `重试失败: ${reasonOf(error, String(error))}`);
      throw error;
    }
    toast('ok', model ? `已换用 ${model} 重新放入执行队列` : '任务已重新放入执行队列');
    await reload();
  }

  return (
    <div className={styles.stream}>
      <div className={styles.bar}>
        <ChipGroup label="任务状态">
          {FILTERS.map(({ value, label }) => (
            <Chip
              key={value}
              pressed={value === filter}
              onClick={() => onView({ filter: value, count: PAGE })}
            >
              {label} ({listTasks(tasks, value).length})
            </Chip>
          ))}
        </ChipGroup>
        <span className={styles.order}>排序：最新优先 ⬇</span>
        <Button
          size="sm"
          title="刷新任务列表"
          icon={<IconRefresh size={14} />}
          busy={loading}
          onClick={reload}
        >
          刷新
        </Button>
      </div>
      {kept.length === 0 ? (
        <NoTasks filter={filter} failed={failed} onRetry={reload} />
      ) : (
        <div className={styles.list}>
          {kept.slice(0, count).map((task) => (
            <TaskCard
              key={task.id}
              task={task}
              question={confirm.barAt(task.id)}
              onRetry={() => setAgain(task)}
              onCancel={() => cancel(task)}
              onOpen={() => openDocument(task)}
              onDelete={() => remove(task)}
            />
          ))}
          <InfiniteMore
            hasMore={count < kept.length}
            busy={false}
            onLoadMore={() => onView({ filter, count: count + PAGE })}
          />
        </div>
      )}
      {again?.workspaceId && (
        <AgentChoiceModal
          workspaceId={again.workspaceId}
          title={`重新派发 #${shortIdOf(again)}`}
          hint={again.lastError ? `上一轮失败原因：${again.lastError}` : undefined}
          confirmText="重新派发"
          prevModel={again.modelName}
          onClose={() => setAgain(null)}
          onConfirm={(choice) => retry(again, choice)}
        />
      )}
    </div>
  );
}

interface NoTasksProps {
  filter: TaskFilter;
  failed: boolean;
  onRetry: () => void;
}

const NoTasks = ({ filter, failed, onRetry }: NoTasksProps) =>
  failed ? (
    <EmptyState kind="failed" title="没能读到任务" action={<Button onClick={onRetry}>重试</Button>} />
  ) : (
    <EmptyState
      title={emptyTitle(filter)}
      action={<Button onClick={() => goTo('workspaces')}>去全部文件</Button>}
    >
      在「全部文件」中打开文档，选中文本行点击「批注」并勾选【指派云端助手】，任务将立即进入这里的自动执行流。
    </EmptyState>
  );
