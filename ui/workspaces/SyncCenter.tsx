import { type ReactNode, useCallback, useEffect, useState } from 'react';
import { MISSING_FOLDER, type SkippedEntry, type SyncStatusSnapshot } from '../../common/records/sync';
import type { WorkspaceListItem } from '../../common/records/workspace';
import { useApp } from '../state/app-store';
import { BACKGROUND, invoke } from '../state/request';
import { Button } from '../widgets/Button';
import { Card } from '../widgets/Card';
import { EmptyState } from '../widgets/EmptyState';
import { IconAlert, IconCheck, IconCloud, IconHardDrive, IconRefresh, IconSync } from '../widgets/icons';
import { PageHead } from '../widgets/PageHead';
import { Spinner } from '../widgets/Spinner';
import { BindLocalFolderButton } from './BindLocalFolderButton';
import { HostBanner } from './HostBanner';
import { workspaceHosting } from './hosting';
import { SkippedFiles } from './SkippedFiles';
import styles from './SyncCenter.module.css';
import { SyncProgressBar } from './SyncProgressBar';
import { checkText, type PhaseTone, phaseText } from './sync-center';
import { useSyncReport } from './use-sync-report';

const app = () => useApp.getState();

/** Whether this computer hosts the current space, and how the report of its folder goes. */
export default function SyncCenter() {
  const workspaces = useApp((state) => state.workspaces);
  const currentId = useApp((state) => state.currentWorkspaceId);
  const current = workspaces.find(({ id }) => id === currentId) ?? null;
  const engine = useEngine(current);
  return (
    <div className={styles.page}>
      <PageHead
        title="目录与托管"
        note={current ? <About ws={current} /> : '选择空间，查看托管与目录上报状态'}
      >
        {engine.isHere && (
          <Button
            icon={<IconRefresh size={14} />}
            disabled={engine.acting}
            onClick={() => engine.send('sync:force-scan', '已重新扫描本地文件夹')}
          >
            重新扫描
          </Button>
        )}
      </PageHead>
      <SpaceChooser workspaces={workspaces} currentId={currentId} disabled={engine.acting} />
      {current?.localPath && <HostBanner key={current.id} ws={current} />}
      {engine.isHere && current ? (
        <HostedHere ws={current} engine={engine} />
      ) : (
        <NothingToReport ws={current} hasSpaces={workspaces.length > 0} />
      )}
    </div>
  );
}

const About = ({ ws }: { ws: WorkspaceListItem }) => (
  <>
    当前空间：{ws.name}
    {ws.hostIsMe && ws.localPath && ` · 文件只在本机 ${ws.localPath}，服务端只记录目录结构`}
  </>
);

type Control = 'sync:force-scan' | 'sync:pause' | 'sync:resume' | 'sync:retry-all' | 'sync:confirm-deletes';

/** The controls of the space's sync engine, one at a time, and what they found. */
function useEngine(current: WorkspaceListItem | null) {
  const workspaceId = current?.id ?? null;
  const isHere = Boolean(current?.hostIsMe && current.storageMode !== 'cloud');
  const [skipped, setSkipped] = useState<readonly SkippedEntry[]>([]);
  const [check, setCheck] = useState<{ readonly workspaceId: string; readonly text: string } | null>(null);
  const [acting, setActing] = useState(false);

  const loadSkipped = useCallback(async () => {
    if (!workspaceId || !isHere) return;
    const isCurrent = () => app().currentWorkspaceId === workspaceId;
    try {
      const found = await invoke('sync:skipped-list', { workspaceId }, BACKGROUND);
      if (isCurrent()) setSkipped(found);
    } catch (error) {
      if (isCurrent()) app().handleError(error);
    }
  }, [workspaceId, isHere]);
  useEffect(() => {
    setSkipped([]);
    setCheck(null);
    void loadSkipped();
  }, [loadSkipped]);

  const act = async (request: (workspaceId: string) => Promise<unknown>, done: string) => {
    if (acting || !workspaceId) return;
    setActing(true);
    try {
      await request(workspaceId);
      app().showToast('ok', done);
      await loadSkipped();
    } catch (error) {
      app().handleError(error);
    } finally {
      setActing(false);
    }
  };

  return {
    isHere,
    skipped,
    check: check?.workspaceId === workspaceId ? check.text : null,
    acting,
    send: (channel: Control, done: string) => act((id) => invoke(channel, { workspaceId: id }), done),
    compare: () =>
      act(async (id) => {
        const result = await invoke('sync:manifest-check', { workspaceId: id });
        setCheck({ workspaceId: id, text: checkText(result) });
      }, '目录核对完毕'),
    ignore: (path: string) => act((id) => invoke('sync:skipped-ignore', { workspaceId: id, path }), '已忽略'),
  };
}

type Engine = ReturnType<typeof useEngine>;

interface SpaceChooserProps {
  workspaces: readonly WorkspaceListItem[];
  currentId: string | null;
  disabled: boolean;
}

function SpaceChooser({ workspaces, currentId, disabled }: SpaceChooserProps) {
  const statusByWs = useApp((state) => state.statusByWs);
  return (
    <Card
      title="选择空间"
      hint="选择已有空间，查看对应的托管状态"
      actions={<span className={styles.count}>{workspaces.length} 个空间</span>}
    >
      {workspaces.length === 0 && <p className={styles.note}>还没有空间，可前往「全部文件」创建。</p>}
      <div className={styles.spaces}>
        {workspaces.map((ws) => {
          const report = statusByWs[ws.id] ?? ws.syncStatus;
          const isCurrent = ws.id === currentId;
          return (
            <button
              key={ws.id}
              type="button"
              className={styles.space}
              aria-pressed={isCurrent}
              disabled={disabled}
              onClick={() => {
                if (!isCurrent) app().openWorkspace(ws.id);
              }}
            >
              {ws.storageMode === 'cloud' ? <IconCloud /> : <IconHardDrive />}
              <span>
                <b className="two-lines" title={ws.name}>
                  {ws.name}
                </b>
                <small>
                  {workspaceHosting(ws)}
                  {ws.hostIsMe && report && ` · ${phaseText(report.phase).text}`}
                </small>
              </span>
              {isCurrent && <IconCheck />}
            </button>
          );
        })}
      </div>
    </Card>
  );
}

const goToFiles = (wsHome: boolean) => {
  app().setWsHome(wsHome);
  app().setRoute('workspaces');
};

function NothingToReport({ ws, hasSpaces }: { ws: WorkspaceListItem | null; hasSpaces: boolean }) {
  if (!ws) {
    return hasSpaces ? (
      <EmptyState title="请选择一个空间">选择上面的空间后，这里会显示对应的托管状态。</EmptyState>
    ) : (
      <EmptyState
        title="还没有空间"
        action={
          <Button variant="primary" onClick={() => goToFiles(true)}>
            前往全部文件
          </Button>
        }
      >
        创建空间后，就可以在这里查看托管状态。
      </EmptyState>
    );
  }
  const isCloud = ws.storageMode === 'cloud';
  return (
    <EmptyState
      icon={isCloud ? <IconCloud size={22} /> : <IconHardDrive size={22} />}
      title={isCloud ? `「${ws.name}」是云空间` : `「${ws.name}」不由本机托管`}
      action={<Button onClick={() => goToFiles(false)}>管理这个空间</Button>}
    >
      {isCloud ? '云空间无需本机托管，可以在「全部文件」中查看和管理内容。' : whereHosted(ws)}
    </EmptyState>
  );
}

function whereHosted({ hostDeviceId, hostDeviceName, hostOnline }: WorkspaceListItem): string {
  if (!hostDeviceId) {
    return '这个空间还没有电脑托管：服务端不保存文件内容，可在「全部文件」里绑定本机文件夹。';
  }
  const reach = hostOnline ? '，本机打开文件时经它按需读取。' : '（当前离线），托管电脑上线后才能读取文件。';
  return `文件保存在「${hostDeviceName || '另一台电脑'}」上${reach}`;
}

function HostedHere({ ws, engine }: { ws: WorkspaceListItem; engine: Engine }) {
  const report = useSyncReport(ws);
  const isOnline = useApp((state) => state.wsState === 'online');
  const snap: Partial<SyncStatusSnapshot> = report ?? {};
  const { queueLength = 0, errorCount = 0, pendingDeleteCount = 0 } = snap;
  const phase = phaseText(report?.phase);
  const { acting, send } = engine;
  const isMissing = report?.phase === 'error' && Boolean(snap.message?.includes(MISSING_FOLDER));
  return (
    <>
      {isMissing && (
        <Card className={styles.controls}>
          <p role="alert">
            找不到「{ws.name}
            」的文件夹。如果改了名或挪了位置，请重新选择它；如果在移动硬盘上，接好后再找一次。
          </p>
          <BindLocalFolderButton key={ws.id} ws={ws} />
          <Button size="sm" disabled={acting} onClick={() => send('sync:resume', '已重新查找文件夹')}>
            再找一次
          </Button>
        </Card>
      )}
      <div className={styles.figures}>
        <Figure
          name="目录状态"
          tone={phase.tone}
          icon={report?.phase === 'idle' ? <IconCheck /> : <IconSync />}
          value={phase.text}
          note={snap.message || '本机文件夹的变化会自动上报到目录'}
        >
          <SyncProgressBar snap={report} compact />
        </Figure>
        <Figure
          name="其他设备访问"
          tone={isOnline ? 'ok' : 'warn'}
          value={isOnline ? '可访问' : '暂不可访问'}
          note={
            isOnline
              ? '手机 / 其他电脑的读写经服务端转给本机执行'
              : '本机未连上服务端，其他设备暂时打不开文件'
          }
        />
        <Figure
          name="待上报"
          value={`${queueLength} 项`}
          note={errorCount > 0 ? `${errorCount} 项失败，按退避自动重试` : '只报路径、大小和哈希，不传内容'}
        />
        <Figure
          name="未进索引"
          value={`${engine.skipped.length} 个`}
          note="文件名冲突或路径不合法，其他设备看不到"
        />
      </div>
      {snap.awaitingDeleteConfirmation && (
        <section className={styles.deletes} role="alert">
          <IconAlert />
          <div>
            <b>有 {pendingDeleteCount} 个删除等待你确认</b>
            <p>
              本机文件夹里一次少了这么多文件。确认后才会从其他设备看到的目录里移除；若不是你删的（例如外置盘没挂上），先别确认。
            </p>
          </div>
          {acting && <Spinner />}
          <Button disabled={acting} onClick={() => send('sync:confirm-deletes', '已确认，正在从目录中移除')}>
            确认删除
          </Button>
        </section>
      )}
      <Card className={styles.controls}>
        {report?.phase === 'paused' ? (
          <Button variant="primary" disabled={acting} onClick={() => send('sync:resume', '已恢复目录上报')}>
            恢复目录上报
          </Button>
        ) : (
          <Button
            disabled={acting}
            title="只暂停上报目录变化；其他设备仍可经本机读写文件"
            onClick={() => send('sync:pause', '已暂停目录上报')}
          >
            暂停目录上报
          </Button>
        )}
        <Button disabled={acting} onClick={engine.compare}>
          以本机为准核对目录
        </Button>
        <Button disabled={acting} onClick={() => send('sync:retry-all', '已重试')}>
          重试失败项
        </Button>
        {acting && <Spinner />}
        {engine.check && <p role="status">核对结果：{engine.check}</p>}
      </Card>
      {(report?.phase === 'idle' || engine.skipped.length > 0) && (
        <SkippedFiles skipped={engine.skipped} onIgnore={engine.ignore} />
      )}
    </>
  );
}

interface FigureProps {
  name: string;
  tone?: PhaseTone;
  icon?: ReactNode;
  value: string;
  note: string;
  children?: ReactNode;
}

const Figure = ({ name, tone, icon, value, note, children }: FigureProps) => (
  <section className={styles.figure} aria-label={name}>
    <h2>{name}</h2>
    <p className={styles.value} data-tone={tone}>
      {icon}
      {value}
    </p>
    <p className={styles.note}>{note}</p>
    {children}
  </section>
);
