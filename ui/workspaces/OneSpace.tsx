import type { WorkspaceListItem } from '../../common/records/workspace';
import { fmtBytes } from '../state/amounts';
import { useApp } from '../state/app-store';
import { Button } from '../widgets/Button';
import { IconArrowLeft, IconCloud, IconFolder, IconPlus, IconRefresh } from '../widgets/icons';
import { BindLocalFolderButton } from './BindLocalFolderButton';
import { CreateSpaceBar } from './CreateSpace';
import { FileBrowser } from './FileBrowser';
import { FILE_CATS } from './file-kinds';
import { HostBanner } from './HostBanner';
import { HostStatusPill } from './HostStatusPill';
import styles from './OneSpace.module.css';
import { SpaceAvatar, SpaceDot } from './SpaceAvatar';
import { SyncProgressBar } from './SyncProgressBar';
import { useSyncReport } from './use-sync-report';
import type { SpaceSteps } from './Workspaces';

interface OneSpaceProps {
  workspaces: readonly WorkspaceListItem[];
  current: WorkspaceListItem | null;
  steps: SpaceSteps;
  onSettings: (ws: WorkspaceListItem) => void;
}

/** One space: what it is and who hosts it, and its files. */
export function OneSpace({ workspaces, current, steps, onSettings }: OneSpaceProps) {
  const { openWorkspace, setWsHome } = useApp.getState();
  const { creating, setCreating } = steps;
  return (
    <div className={styles.page}>
      <header className={styles.head}>
        <Button
          size="sm"
          variant="ghost"
          icon={<IconArrowLeft size={14} />}
          title="返回全部空间"
          onClick={() => setWsHome(true)}
        >
          全部空间
        </Button>
        <nav className={styles.tabs} aria-label="空间">
          {workspaces.map(({ id, name, online }) => (
            <button
              key={id}
              type="button"
              className={styles.tab}
              aria-current={id === current?.id ? 'page' : undefined}
              onClick={() => openWorkspace(id)}
            >
              <SpaceDot name={name} />
              <span title={name}>{name}</span>
              {online && (
                <i className={styles.online} role="img" aria-label="本机托管中" title="本机托管中" />
              )}
            </button>
          ))}
        </nav>
        <Button size="sm" icon={<IconPlus size={14} />} onClick={() => setCreating(!creating)}>
          新建空间
        </Button>
        {current && current.storageMode !== 'cloud' && (
          <BindLocalFolderButton key={current.id} ws={current} />
        )}
      </header>
      {creating && <CreateSpaceBar steps={steps} />}
      {current && (
        <>
          <SpaceBanner ws={current} steps={steps} onSettings={() => onSettings(current)} />
          {steps.confirm.bar}
          <HostBanner key={current.id} ws={current} />
          <div className={styles.body}>
            <SpaceSide workspaces={workspaces} currentId={current.id} />
            <FileBrowser />
          </div>
        </>
      )}
    </div>
  );
}

interface SpaceBannerProps {
  ws: WorkspaceListItem;
  steps: SpaceSteps;
  onSettings: () => void;
}

function SpaceBanner({ ws, steps, onSettings }: SpaceBannerProps) {
  const snap = useSyncReport(ws);
  const { submitting, confirm } = steps;
  const isCloud = ws.storageMode === 'cloud';
  const refresh = () => {
    const { browse, currentPath } = useApp.getState();
    void browse(currentPath);
  };
  return (
    <section className={styles.banner} aria-label="空间信息">
      <SpaceAvatar name={ws.name} />
      <div className={styles.about}>
        <div className={styles.title}>
          <h1>{ws.name}</h1>
          <HostStatusPill ws={ws} />
          <span className={styles.meta}>
            {[`${ws.nodeCount} 个文件`, fmtBytes(ws.storageUsed), ws.description].filter(Boolean).join(' · ')}
          </span>
        </div>
        <p className={styles.place} title={ws.localPath ?? undefined}>
          {isCloud ? <IconCloud size={13} /> : <IconFolder size={13} />}
          <span>
            {isCloud
              ? `云空间：${fmtBytes(ws.cloudUsedBytes || ws.storageUsed)} 已用`
              : `本地文件夹：${ws.localPath ?? '本机未绑定（文件经托管电脑按需读取）'}`}
          </span>
        </p>
        <SyncProgressBar snap={snap} />
      </div>
      <div className={styles.actions}>
        <Button size="sm" icon={<IconRefresh size={13} />} title="刷新文件列表" onClick={refresh}>
          刷新
        </Button>
        <Button size="sm" title="改名 / 描述 / 排除规则 / 白名单 / 默认 Prompt" onClick={onSettings}>
          ⚙ 空间设置
        </Button>
        {isCloud && (
          <Button size="sm" disabled={submitting} onClick={() => steps.exportCloud(ws)}>
            {submitting ? '导出中…' : '导出云空间'}
          </Button>
        )}
        {!isCloud && ws.localPath && (
          <Button size="sm" disabled={submitting || confirm.pending} onClick={() => steps.unbind(ws)}>
            解除本机绑定
          </Button>
        )}
        <Button
          size="sm"
          variant="ghost"
          className={styles.remove}
          disabled={submitting || confirm.pending}
          onClick={() => steps.remove(ws)}
        >
          删除工作空间
        </Button>
      </div>
    </section>
  );
}

interface SpaceSideProps {
  workspaces: readonly WorkspaceListItem[];
  currentId: string;
}

function SpaceSide({ workspaces, currentId }: SpaceSideProps) {
  const fileCategory = useApp((app) => app.fileCategory);
  const { setFileCategory, openWorkspace } = useApp.getState();
  return (
    <nav className={styles.side} aria-label="分类与空间">
      <h2>分类</h2>
      {FILE_CATS.map(({ key, label, icon: Glyph }) => (
        <button
          key={key}
          type="button"
          className={styles.item}
          aria-current={key === fileCategory ? 'true' : undefined}
          onClick={() => setFileCategory(key)}
        >
          <Glyph size={14} />
          <span>{label}</span>
        </button>
      ))}
      <h2>空间</h2>
      {workspaces.map(({ id, name }) => (
        <button
          key={id}
          type="button"
          className={styles.item}
          aria-current={id === currentId ? 'true' : undefined}
          onClick={() => openWorkspace(id)}
        >
          <SpaceDot name={name} />
          <span title={name}>{name}</span>
        </button>
      ))}
    </nav>
  );
}
