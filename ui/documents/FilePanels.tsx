import { useEffect, useState } from 'react';
import { codeOf, messageOf } from '../../common/errors';
import { nameOf } from '../../common/paths';
import { extOfPath } from '../../common/text';
import { fmtBytes } from '../state/amounts';
import { useApp } from '../state/app-store';
import { useReadAgain } from '../state/back-online';
import { bookFolderOf } from '../state/host-state';
import { invoke } from '../state/request';
import { Button } from '../widgets/Button';
import { EmptyState } from '../widgets/EmptyState';
import { IconDownload, IconFileText, IconFolder, IconRefresh } from '../widgets/icons';
import styles from './FilePanels.module.css';

async function download(name: string) {
  const { openNodeId: nodeId, showToast, handleError } = useApp.getState();
  try {
    const saved = await invoke('file:download', { nodeId: nodeId ?? '', name });
    if (!saved.canceled) showToast('ok', `已保存到 ${saved.path}`);
  } catch (error) {
    handleError(error);
  }
}

function whyNoPicture(error: unknown): string {
  switch (codeOf(error)) {
    case 'HOST_OFFLINE':
      return '主设备离线：图片只保存在托管电脑上，等它开机联网后再试';
    case 'FILE_TOO_LARGE':
      return '图片超过 8 MiB，跨设备预览不支持，可下载后查看';
    default:
      return messageOf(error) || '读取失败';
  }
}

type Picture = { readonly dataUrl: string } | { readonly error: unknown } | null;

export function ImagePreviewPanel() {
  const nodeId = useApp((app) => app.openNodeId);
  const name = useApp((app) => nameOf(app.openNodePath)) || 'image';
  const [attempt, setAttempt] = useState(0);
  const [picture, setPicture] = useState<Picture>(null);

  // biome-ignore lint/correctness/useExhaustiveDependencies: a new attempt reads the same picture again.
  useEffect(() => {
    if (!nodeId) return;
    let shown = true;
    setPicture(null);
    invoke('file:preview', { nodeId, name }).then(
      (answer) => shown && setPicture(answer),
      (error) => shown && setPicture({ error }),
    );
    return () => {
      shown = false;
    };
  }, [nodeId, name, attempt]);

  const failed = picture !== null && 'error' in picture;
  const readAgain = () => setAttempt(attempt + 1);
  useReadAgain(failed, readAgain);
  return (
    <>
      <div className={styles.bar}>
        <span className={styles.name}>{name}</span>
        {failed && (
          <Button size="sm" icon={<IconRefresh size={14} />} onClick={readAgain}>
            重试
          </Button>
        )}
        <Button size="sm" icon={<IconDownload size={14} />} onClick={() => void download(name)}>
          下载原图
        </Button>
      </div>
      <div className={styles.picture}>
        {picture === null && <EmptyState kind="loading" title="图片载入中…" />}
        {failed && (
          <EmptyState kind="failed" title="图片没能载入">
            {whyNoPicture(picture.error)}
          </EmptyState>
        )}
        {picture && 'dataUrl' in picture && <img src={picture.dataUrl} alt={name} />}
      </div>
    </>
  );
}

export function NonTextFilePanel() {
  const path = useApp((app) => app.openNodePath);
  const size = useApp((app) => app.openNode?.size);
  const workspaceId = useApp((app) => app.currentWorkspaceId);
  const isHere = useApp((app) => app.workspaces.some((one) => one.id === workspaceId && bookFolderOf(one)));
  const name = nameOf(path) || 'file';
  const reveal = () => {
    invoke('file:reveal', { workspaceId: workspaceId ?? '', path }).catch(useApp.getState().handleError);
  };
  return (
    <EmptyState
      icon={<IconFileText size={22} />}
      title={name}
      action={
        <div className={styles.actions}>
          {isHere && (
            <Button icon={<IconFolder size={14} />} onClick={reveal}>
              在文件夹中显示
            </Button>
          )}
          <Button icon={<IconDownload size={14} />} onClick={() => void download(name)}>
            下载到…
          </Button>
        </div>
      }
    >
      .{extOfPath(path) || '(无扩展名)'} 不是行文本格式，无法在编辑器中逐行编辑
      {size != null && ` · ${fmtBytes(size)}`}。 可以用右侧「整文件批注」提出修改意见，或用本机程序打开。
    </EmptyState>
  );
}
