import { useState } from 'react';
import type { ChangeEntry, TodoItem } from '../../common/agent/changes';
import { IconCheckCircle, IconChevronDown } from '../widgets/icons';
import { Spinner } from '../widgets/Spinner';
import styles from './AgentStatusPanel.module.css';
import {
  changeKind,
  changePlace,
  changesSummary,
  hasOpenTodos,
  lineCounts,
  todoProgress,
} from './live-texts';

/** The longest list that is shown whole. */
const FOLD_AFTER = 8;

/** What of a long list is worth a line: all that is open, and the last that was done. */
export function foldTodos(todos: readonly TodoItem[], showAll: boolean): readonly TodoItem[] {
  if (showAll || todos.length <= FOLD_AFTER) return todos;
  const lastDone = todos.findLast(({ status }) => status === 'completed');
  const open = todos.filter(({ status }) => status !== 'completed');
  return lastDone ? [...open, lastDone] : open;
}

/** Once a turn has ended, what it had begun is still to be done. */
const atRest = ({ content, status }: TodoItem): TodoItem => ({
  content,
  status: status === 'completed' ? status : 'pending',
});

const todoText = ({ status, activeForm, content }: TodoItem) =>
  (status === 'in_progress' && activeForm) || content;

interface AgentStatusPanelProps {
  todos: readonly TodoItem[];
  changes: readonly ChangeEntry[];
  running: boolean;
}

/** How far the assistant has come, and what it has changed so far. */
export function AgentStatusPanel({ todos: given, changes, running }: AgentStatusPanelProps) {
  const todos = running ? given : given.map(atRest);
  const [open, setOpen] = useState(true);
  const [showAll, setShowAll] = useState(false);
  const withTodos = todos.length > 0 && (running || hasOpenTodos(todos));
  const withChanges = running && changes.length > 0;
  if (!withTodos && !withChanges) return null;

  const { done, total, current } = todoProgress(todos);
  const summary = changesSummary(changes);
  const shown = foldTodos(todos, showAll);
  return (
    <section className={styles.panel} aria-label="进度与改动">
      <button type="button" className={styles.head} aria-expanded={open} onClick={() => setOpen(!open)}>
        <span className={styles.summary}>
          {withTodos && (
            <>
              <b>
                进度 {done}/{total}
              </b>
              {current && ` · ${current.activeForm ?? current.content}`}
            </>
          )}
          {withChanges && ` 已改动 ${summary.files} 个文件 ${lineCounts(summary)}`}
        </span>
        <IconChevronDown size={14} />
      </button>
      {open && (
        <div className={styles.body}>
          {withTodos && (
            <ul className={styles.todos}>
              {shown.map((todo, at) => (
                // biome-ignore lint/suspicious/noArrayIndexKey: two items may read the same.
                <li key={at} data-status={todo.status}>
                  <span className={styles.mark}>{TODO_MARK[todo.status]}</span>
                  {todoText(todo)}
                </li>
              ))}
              {shown.length < todos.length && (
                <li>
                  <button type="button" className={styles.link} onClick={() => setShowAll(true)}>
                    已完成 {todos.length - shown.length} 项 · 展开
                  </button>
                </li>
              )}
            </ul>
          )}
          {withChanges && (
            <ul className={styles.changes}>
              {changes.map((change) => (
                <li key={change.path}>
                  <span>{changeKind(change)}</span>
                  <span className={styles.path} title={changePlace(change)}>
                    {change.path}
                  </span>
                  <span>{lineCounts(change)}</span>
                </li>
              ))}
            </ul>
          )}
        </div>
      )}
    </section>
  );
}

const TODO_MARK = {
  completed: <IconCheckCircle size={13} />,
  in_progress: <Spinner size={12} />,
  pending: <i className={styles.ring} />,
};
