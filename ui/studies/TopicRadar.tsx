import { useEffect, useMemo, useRef, useState } from 'react';
import { useStore } from 'zustand';
import { getWriteWorkspaceId, isOnShelf, loadBookProfile } from '../book/book-profile';
import { useWriteWorkspace } from '../book/book-state';
import { useAgentResultWait } from '../book/result-wait';
import { useCatalogueChanges } from '../book/use-catalogue-changes';
import { useApp } from '../state/app-store';
import { isLocallyHosted } from '../state/host-state';
import { invoke, on } from '../state/request';
import { pageStorage } from '../state/storage';
import { Button } from '../widgets/Button';
import { Disclosure } from '../widgets/Disclosure';
import { EmptyState } from '../widgets/EmptyState';
import { IconCopy, IconRobot, IconSearch } from '../widgets/icons';
import { Note } from '../widgets/Note';
import { RadarAutoSection } from './RadarAutoSection';
import { RadarForm } from './RadarForm';
import { RadarResultView } from './RadarResultView';
import { RadarWait } from './RadarWait';
import { daysSinceLast } from './radar';
import { createRadarSession, type RadarSession } from './radar-session';
import styles from './Study.module.css';
import { useRadarAuto } from './use-radar-auto';

interface TopicRadarProps {
  active?: boolean;
}

/** Market research for a new novel: trends with their sources, and topics with their risks. */
export default function TopicRadar({ active = true }: TopicRadarProps) {
  const { workspaceId, workspace } = useWriteWorkspace();
  if (!workspaceId) {
    return (
      <EmptyState
        icon={<IconSearch size={22} />}
        title="先在「我的书」里选一本书：雷达结果会存进这本书的「选题雷达/」目录。"
      />
    );
  }
  const isHosted = isLocallyHosted(workspace);
  return <RadarOfBook key={workspaceId} workspaceId={workspaceId} isHosted={isHosted} active={active} />;
}

interface RadarOfBookProps {
  workspaceId: string;
  isHosted: boolean;
  active: boolean;
}

function useRadarSession({ workspaceId, isHosted }: RadarOfBookProps): RadarSession {
  const hosted = useRef(isHosted);
  useEffect(() => {
    hosted.current = isHosted;
  });
  const [session] = useState(() =>
    createRadarSession({
      invoke,
      workspaceId,
      app: useApp.getState,
      storage: pageStorage,
      isHosted: () => hosted.current,
      // As the page of all books sees it: here, every space with a page of its own counts as chosen.
      isOnShelf: () => isOnShelf(loadBookProfile(workspaceId), workspaceId === getWriteWorkspaceId()),
      now: () => new Date(),
    }),
  );
  return session;
}

const SHOWN = 20;
const STALE_DAYS = 14;

function RadarOfBook(props: RadarOfBookProps) {
  const { workspaceId, isHosted, active } = props;
  const session = useRadarSession(props);
  const { phase, scan, input, history, result, busy } = useStore(session.store);
  const auto = useRadarAuto(workspaceId, active, session.offerInput);
  const { load } = auto;
  useAgentResultWait(scan, (mode) => void session.check(mode));
  useEffect(() => {
    if (!active) return;
    void session.loadHistory();
    return on('agent:local-task', (push) => {
      if (push.workspaceId === workspaceId && 'done' in push && push.done) void load();
    });
  }, [active, session, workspaceId, load]);
  useCatalogueChanges(active ? workspaceId : null, session.loadHistory);
  const days = useMemo(() => daysSinceLast(history.map(({ name }) => name)), [history]);

  const form = <RadarForm input={input} onChange={session.setInput} />;

  return (
    <div className={styles.study}>
      <p className={styles.dim}>
        <b>开书之前先做功课。</b>这里不抓取任何网站：手动扫描生成一份提示词，交给<b>你自己的</b>
        云端助手，由你按发送； 也可以在下面<b>显式开启自动扫描</b>
        （默认关），到点由服务端派给这台电脑执行——花的还是你的助手分工（雷达档）。 结果读回后会做
        <b>诚实性检查</b>，编出来的数据会被标出来。
        {days !== null && (
          <>
            {' '}
            · 距上次扫描 <b>{days}</b> 天{days >= STALE_DAYS && '，市场变化很快，建议重扫'}
          </>
        )}
      </p>
      {phase === 'result' && result && <RadarResultView session={session} {...result} />}
      {phase === 'awaiting' && scan ? (
        <RadarWait workspaceId={workspaceId} session={session} scan={scan} isHosted={isHosted} />
      ) : (
        phase === 'form' && form
      )}
      {phase === 'form' && (
        <>
          <div className={styles.row}>
            <Button
              variant="primary"
              icon={<IconRobot />}
              disabled={busy}
              onClick={() => void session.generate()}
            >
              交给云端助手 做雷达
            </Button>
            <Button icon={<IconCopy />} disabled={busy} onClick={() => void session.copyOnly()}>
              只复制提示词
            </Button>
          </div>
          {!isHosted && <Note>这个空间不由本机托管：云端助手 写不进去</Note>}
          <RadarAutoSection auto={auto} input={input} isHosted={isHosted} />
        </>
      )}
      {phase === 'result' && (
        <Disclosure open summary="扫描偏好">
          {form}
        </Disclosure>
      )}
      {phase !== 'awaiting' && history.length > 0 && (
        <Disclosure summary={`历史雷达（${history.length}）`}>
          <div className={styles.row}>
            {history.slice(0, SHOWN).map(({ name, path }) => (
              <Button key={path} size="sm" onClick={() => void session.openHistory(path)}>
                {name.replace('-雷达.json', '')}
              </Button>
            ))}
          </div>
        </Disclosure>
      )}
    </div>
  );
}
