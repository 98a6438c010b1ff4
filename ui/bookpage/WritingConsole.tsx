import { useRef } from 'react';
import { useFollowEnd } from '../assistant/use-follow-end';
import { filesLocalOf } from '../book/book-state';
import { lacksSummaries } from '../book/resource-gaps';
import type { BookResources } from '../book/resources';
import { getOneClickEngine } from '../oneclick/background';
import { JobList } from '../oneclick/JobList';
import { LiveTail } from '../oneclick/LiveTail';
import { useOneClick } from '../oneclick/one-click-store';
import { modeOf, type OneClickRun } from '../oneclick/run-model';
import { fmtDuration } from '../state/agent-notices';
import { grouped } from '../state/amounts';
import { useApp } from '../state/app-store';
import { timeOfDay } from '../state/time';
import { Badge } from '../widgets/Badge';
import { Button } from '../widgets/Button';
import { Dim } from '../widgets/Dim';
import { Note } from '../widgets/Note';
import { useNow } from '../widgets/use-now';
import parts from './parts.module.css';
import { TensionChart } from './TensionChart';
import { useInFront } from './tab-context';
import { hasCurve, SHORT_WINDOW } from './tension';
import { type LiveChapter, useLiveChapter } from './use-live-chapter';
import styles from './WritingConsole.module.css';
import {
  batchChapters,
  type ConsoleStatus,
  consoleStatus,
  fmtClock,
  LIVE_KINDS,
  wordsDelta,
} from './writing-run';

/** A finished run stays open this long. */
const SHRINKS_AFTER_MS = 600_000;

interface WritingConsoleProps {
  workspaceId: string;
  title: string;
  res: BookResources | null;
}

/** Follows the run that writes this book; it is steered in its own drawer. */
export function WritingConsole(props: WritingConsoleProps) {
  const run = useOneClick(({ runs }) => runs[props.workspaceId]);
  return run ? <RunConsole {...props} run={run} /> : null;
}

type RunConsoleProps = WritingConsoleProps & { run: OneClickRun };

function RunConsole({ workspaceId, title, res, run }: RunConsoleProps) {
  const inFront = useInFront();
  const isRunning = run.state === 'running';
  const now = useNow(inFront, isRunning ? 1_000 : 30_000);
  const filesLocal = useApp(({ workspaces }) =>
    filesLocalOf(workspaces.find(({ id }) => id === workspaceId)),
  );
  const status = consoleStatus(run, now);
  const { current } = status;
  const isLive = inFront && isRunning && filesLocal && current !== null && LIVE_KINDS.includes(current.kind);
  const chapter = isLive ? current.ch : null;
  const { live, failed } = useLiveChapter(workspaceId, {
    chapter,
    series: `${current?.kind} ${run.startedAt}`,
  });

  const open = () => useOneClick.getState().open(workspaceId, modeOf(run));
  if (run.state === 'done' && run.finishedAt && now - run.finishedAt > SHRINKS_AFTER_MS) {
    return (
      <p className={parts.row}>
        最近一次：{status.modeLabel} 已完成（{timeOfDay(run.finishedAt)}）
        <Button size="sm" variant="ghost" onClick={open}>
          打开记录
        </Button>
      </p>
    );
  }
  const { chatId } = run;
  const openChat = () => {
    if (chatId) useApp.getState().focusAgentChat(workspaceId, chatId);
  };
  return (
    <section className={styles.console} data-tone={status.tone} aria-label="写作控制台">
      <Head workspaceId={workspaceId} title={title} status={status} isRunning={isRunning} onOpen={open} />
      <Dim>
        这里只显示进度；继续、确认、跳过请在一键成书抽屉里操作。
        {run.state === 'review' && '点「打开一键成书抽屉」去确认。'}
      </Dim>
      <LiveTail run={run} onOpenChat={openChat} />
      {chapter !== null && <LiveText chapter={chapter} live={live} failed={failed} now={now} />}
      <div className={styles.columns}>
        <div className={styles.jobs}>
          <JobList run={run} now={now} />
        </div>
        <div>
          {modeOf(run) === 'batch' && res && <Settled run={run} rows={res.rows} />}
          {res && hasCurve(res.tension) && (
            <TensionChart
              compact
              points={res.tension}
              windowSize={SHORT_WINDOW}
              readFailed={lacksSummaries(res)}
            />
          )}
        </div>
      </div>
    </section>
  );
}

const TONE = { run: 'accent', pause: 'warn', review: 'accent', done: 'ok' } as const;

interface HeadProps {
  workspaceId: string;
  title: string;
  status: ConsoleStatus;
  isRunning: boolean;
  onOpen: () => void;
}

function Head({ workspaceId, title, status, isRunning, onOpen }: HeadProps) {
  const { modeLabel, tone, stateLabel, chapter, current, done, total, totalElapsedMs } = status;
  const engine = getOneClickEngine();
  const pause = async () => {
    try {
      await engine?.pause(workspaceId);
    } catch (failure) {
      useApp.getState().handleError(failure);
    }
  };
  return (
    <header className={styles.head}>
      <h2>
        《{title}》· {modeLabel}
      </h2>
      <Badge tone={TONE[tone]}>{stateLabel}</Badge>
      {chapter && (
        <span>
          第 {chapter.index} / {chapter.total} 章
        </span>
      )}
      {current && <span>当前：{current.title}</span>}
      {current && current.elapsedMs > 0 && (
        <span title={fmtDuration(current.elapsedMs)}>本步 {fmtClock(current.elapsedMs)}</span>
      )}
      <span className={styles.total} title={fmtDuration(totalElapsedMs)}>
        {done}/{total} 项 · 共 {fmtClock(totalElapsedMs)}
      </span>
      <Button size="sm" onClick={onOpen}>
        打开一键成书抽屉
      </Button>
      {isRunning && (
        <Button size="sm" disabled={!engine} onClick={() => void pause()}>
          暂停
        </Button>
      )}
    </header>
  );
}

/** The newest lines are those that its author wants to see. */
function Tail({ text }: { text: string }) {
  const box = useRef<HTMLDivElement>(null);
  useFollowEnd(box);
  return (
    <div ref={box} className={styles.tail}>
      <p>{text}</p>
    </div>
  );
}

interface LiveTextProps {
  chapter: number;
  live: LiveChapter | null;
  failed: boolean;
  now: number;
}

function LiveText({ chapter, live, failed, now }: LiveTextProps) {
  const gain = live && wordsDelta(live.samples, now);
  return (
    <section className={styles.live}>
      <h3>正在写的这一章</h3>
      {failed && <Note>暂时读不到最新正文，正在重试</Note>}
      {live ? (
        <>
          <Dim>
            第 {chapter} 章 · {grouped(live.words)} 字（按文件计）
            {gain !== null && ` · 近 1 分钟 ${gain >= 0 ? '+' : ''}${gain} 字`}
          </Dim>
          <Tail text={live.tail} />
        </>
      ) : (
        <Dim>等助手写入第 {chapter} 章…</Dim>
      )}
    </section>
  );
}

function Settled({ run, rows }: { run: OneClickRun; rows: BookResources['rows'] }) {
  const chapters = batchChapters(run);
  return (
    <ul className={styles.settled}>
      {rows
        .filter(({ ch, state }) => state === 'settled' && chapters.includes(ch))
        .map(({ ch, path, summary }) => (
          <li key={path}>
            第 {ch} 章 · {summary || '已结算'}
          </li>
        ))}
    </ul>
  );
}
