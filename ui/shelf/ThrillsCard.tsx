import type { BookStats } from '../book/book-stats';
import { notReadHere } from '../book/files-elsewhere';
import { thrillAdvice, thrillPlanAdvice } from '../book/ledger-stats';
import { THRILL_LEVEL_LABEL } from '../book/ledgers';
import { Badge } from '../widgets/Badge';
import { Dim } from '../widgets/Dim';
import { IconAlert, IconCheck } from '../widgets/icons';
import { Row, StatusCard } from './StatusCard';
import styles from './StoryStatus.module.css';
import { chap, trendTitle } from './story-texts';

const SHOWN_KINDS = 6;
const SHOWN_MISSED = 3;

/** The rhythm of the thrills, against the plan of them. */
export function ThrillsCard({ stats }: { stats: BookStats }) {
  const { thrills, thrillsKnown } = stats;
  return (
    <StatusCard title="爽点" count={thrillsKnown ? `共 ${thrills.total}` : '—'}>
      {!thrillsKnown ? (
        <Dim>爽点来自章节摘要。{notReadHere(stats.workspaceId)}</Dim>
      ) : thrills.chaptersCounted === 0 ? (
        <Dim>还没有结算过的章。结算时 云端助手 会标出本章的爽点，这里就有节奏图了</Dim>
      ) : (
        <Rhythm stats={stats} />
      )}
    </StatusCard>
  );
}

function Rhythm({ stats: { thrills, thrillPlan } }: { stats: BookStats }) {
  const { trend, chaptersWith, chaptersCounted, lastChapter, lastBigChapter, byKind } = thrills;
  const advice = [thrillAdvice(thrills), thrillPlanAdvice(thrillPlan ?? null)].filter(
    (text) => text !== null,
  );
  return (
    <>
      <div>
        <div className={styles.strip} role="img" aria-label="最近章节的爽点强度">
          {trend.map((chapter) => (
            <span key={chapter.ch} data-level={chapter.level} title={trendTitle(chapter)} />
          ))}
        </div>
        <p className={styles.ends}>
          <span>{chap(trend[0]?.ch)}</span>
          {trend.length > 1 && <span>{chap(trend.at(-1)?.ch)}</span>}
        </p>
      </div>
      <Dim>
        {chaptersWith} / {chaptersCounted} 章有爽点
        {lastChapter !== null && ` · 最近一次在${chap(lastChapter)}`}
        {lastBigChapter !== null && ` · 最近的大爽点在${chap(lastBigChapter)}`}
      </Dim>
      <div className={styles.kinds}>
        {byKind.slice(0, SHOWN_KINDS).map(({ kind, count }) => (
          <Badge key={kind}>
            {kind} {count}
          </Badge>
        ))}
      </div>
      {thrillPlan && thrillPlan.planned > 0 && <Plan plan={thrillPlan} />}
      {advice.map((text) => (
        <p key={text} className={styles.banner}>
          <IconAlert size={15} />
          <span>{text}</span>
        </p>
      ))}
      {advice.length === 0 && (
        <p className={styles.fine}>
          <IconCheck size={14} />
          爽点节奏正常
        </p>
      )}
    </>
  );
}

function Plan({ plan: { planned, due, met, missed } }: { plan: NonNullable<BookStats['thrillPlan']> }) {
  return (
    <div>
      <Dim>
        爽点计划：计划 {planned} 个 · 已经写到的 {due} 个里写出 {met} 个
        {missed.length > 0 && `，${missed.length} 个没写出来`}
      </Dim>
      <ul>
        {missed.slice(0, SHOWN_MISSED).map(({ chapter, kind, level, note }) => (
          <Row key={`${chapter} ${note}`} name={note}>
            计划在{chap(chapter)}附近 · {kind || '爽点'}·{THRILL_LEVEL_LABEL[level]}
          </Row>
        ))}
      </ul>
    </div>
  );
}
