import { useState } from 'react';
import type { WorkspaceListItem } from '../../common/records/workspace';
import { refreshWorkspacesQuietly, useApp } from '../state/app-store';
import { invoke } from '../state/request';
import { Button } from '../widgets/Button';
import { useInlineConfirm } from '../widgets/InlineConfirm';
import { IconAlert } from '../widgets/icons';
import styles from './HostBanner.module.css';
import { hostingOf } from './hosting';

/** Why a space's files cannot be reached or are not reported, and the way to host it here instead. */
export function HostBanner({ ws }: { ws: WorkspaceListItem }) {
  const { banner } = hostingOf(ws);
  const confirm = useInlineConfirm();
  const [busy, setBusy] = useState(false);

  const takeOver = async () => {
    const { showToast, handleError } = useApp.getState();
    const yes = await confirm.ask({
      title: `改由本机托管「${ws.name}」？`,
      message: `本机文件夹将成为权威副本；「${ws.hostDeviceName || '原托管电脑'}」会停止托管（它的本地文件保留）。\n请确认本机文件夹是最新的：接管后以本机内容为准。`,
      okText: '改由本机托管',
      danger: true,
    });
    if (!yes) return;
    setBusy(true);
    try {
      await invoke('host:takeover', { workspaceId: ws.id });
      showToast('ok', '已改由本机托管');
      await refreshWorkspacesQuietly();
    } catch (error) {
      handleError(error);
    } finally {
      setBusy(false);
    }
  };

  if (!banner) return null;
  return (
    <div className={styles.banner} role="status">
      <IconAlert className={styles.icon} />
      <p>{banner.text}</p>
      {banner.kind === 'takeover' && (
        <Button size="sm" busy={busy} disabled={confirm.pending} onClick={takeOver}>
          {busy ? '接管中…' : '改由本机托管'}
        </Button>
      )}
      {confirm.bar && <div className={styles.question}>{confirm.bar}</div>}
    </div>
  );
}
