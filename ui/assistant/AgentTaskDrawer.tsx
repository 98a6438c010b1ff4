import { useEffect, useState } from 'react';
import { reasonOf } from '../../common/errors';
import { useApp } from '../state/app-store';
import { invoke } from '../state/request';
import { Button } from '../widgets/Button';
import { useDrawerConfirmState } from '../widgets/confirm';
import { Drawer } from '../widgets/Drawer';
import { AgentLivePanel } from './AgentLivePanel';
import styles from './DrawerFoot.module.css';

/** The run of one task over the main window. */
export default function AgentTaskDrawer({ taskId }: { taskId: string }) {
  const activity = useApp(({ agentActivities }) => agentActivities[taskId]);
  const space = useApp(({ workspaces }) => workspaces.find(({ id }) => id === activity?.workspaceId)?.name);
  const [stopping, setStopping] = useState(false);
  const confirm = useDrawerConfirmState();
  const isDone = activity?.done ?? false;
  useEffect(() => {
    // The same task may be given again.
    if (isDone) setStopping(false);
  }, [isDone]);
  if (!activity) return null;
  const { title, note, done, workspaceId, chatId } = activity;
  const { closeAgentRunDrawer, focusAgentChat, showToast } = useApp.getState();

  async function stopTask() {
    const sure = await confirm.ask({
      title: '停止这次云端助手任务？',
      message: '已经写入的文件会保留。停止后可以在原来的批注或手机上重新派发。',
      okText: '停止',
      cancelText: '继续跑',
      danger: true,
    });
    if (!sure) return;
    setStopping(true);
    try {
      await invoke('agent:task-cancel', { id: taskId });
    } catch (error) {
      setStopping(false);
      showToast('err', `停止任务失败：${reasonOf(error, '')}`);
    }
  }

  return (
    <Drawer
      title={title ?? '云端助手任务'}
      subtitle={note ?? (space && `空间「${space}」`)}
      ariaLabel="云端助手任务进度"
      size="lg"
      autoFocus={false}
      confirm={confirm}
      onClose={closeAgentRunDrawer}
      footer={
        <>
          <Button onClick={closeAgentRunDrawer}>{done ? '关闭' : '关闭（后台继续）'}</Button>
          <span className={styles.gap} />
          {!done && (
            <Button variant="danger" busy={stopping} onClick={stopTask}>
              {stopping ? '正在停止…' : '停止任务'}
            </Button>
          )}
          {chatId && (
            <Button
              onClick={() => {
                focusAgentChat(workspaceId, chatId);
                closeAgentRunDrawer();
              }}
            >
              在聊天里查看
            </Button>
          )}
        </>
      }
    >
      <AgentLivePanel taskId={taskId} title={done ? '本次运行' : '实时进度'} variant="drawer" />
    </Drawer>
  );
}
