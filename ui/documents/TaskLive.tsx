import { useApp } from '../shell/app-store';
import { Button } from '../shell/Button';
import { invoke } from '../shell/request';
import { Spinner } from '../shell/Spinner';
import styles from './TaskLive.module.css';

/** What the assistant does for an annotation right now; nothing when another computer does it. */
export function TaskLive({ taskId }: { taskId: string }) {
  const activity = useApp((app) => app.agentActivities[taskId]);
  if (!activity) return null;
  return (
    <div className={styles.live} role="log" aria-label="云端助手 实时执行">
      <Spinner size={13} />
      <span>{activity.progress}</span>
      <Button
        size="sm"
        variant="ghost"
        title="在独立窗口里看 云端助手 的实时与最终文本"
        onClick={() => void invoke('agent-live:open', { taskId }).catch(() => {})}
      >
        ⤢ 弹出窗口
      </Button>
    </div>
  );
}
