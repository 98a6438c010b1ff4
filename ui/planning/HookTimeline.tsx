import type { HookDto } from '../../common/records/hooks';
import styles from './HookTimeline.module.css';
import { layTimeline } from './hook-timeline';

interface HookTimelineProps {
  hooks: readonly HookDto[];
  currentChapter: number;
  onPick: (hookId: string) => void;
}

const percent = (share: number) => `${share * 100}%`;
/** From here on a label under the mark would leave the axis. */
const NEAR_END = 0.86;

/** Where each hook was planted, how long it has been open and where it is due. */
export function HookTimeline({ hooks, currentChapter, onPick }: HookTimelineProps) {
  const timeline = layTimeline(hooks, currentChapter);
  if (!timeline) return null;
  const { lanes, ticks, now, more } = timeline;
  return (
    <section className={styles.timeline} aria-label="伏笔时间线">
      <header className={styles.head}>
        <h3>伏笔时间线</h3>
        <span className={styles.legend}>
          <i className={styles.line} data-look="done" />
          已回收
        </span>
        <span className={styles.legend}>
          <i className={`${styles.line} ${styles.ageing}`} />
          悬置中（颜色=悬置时长）
        </span>
        <span className={styles.legend}>○ 计划回收章</span>
      </header>
      <div className={styles.axis}>
        {ticks.map(({ chapter, at }) => (
          <span key={chapter} className={styles.tick} style={{ left: percent(at) }}>
            {chapter}
          </span>
        ))}
        {now !== null && (
          <span
            className={styles.now}
            data-end={now > NEAR_END || undefined}
            style={{ left: percent(now) }}
            title={`当前第 ${currentChapter} 章`}
          >
            当前 {currentChapter}
          </span>
        )}
      </div>
      {lanes.map((lane) => (
        <button
          key={lane.id}
          type="button"
          className={styles.lane}
          title={lane.tip}
          aria-label={lane.tip}
          onClick={() => onPick(lane.id)}
        >
          <span className={styles.name}>{lane.title}</span>
          <span className={styles.track} data-look={lane.look}>
            <i
              className={styles.line}
              data-look={lane.look}
              style={{ left: percent(lane.start), width: percent(lane.length) }}
            />
            <i className={styles.dot} style={{ left: percent(lane.start) }} />
            {lane.resolved && (
              <i className={styles.end} style={{ left: percent(lane.start + lane.length) }} />
            )}
            {lane.due !== null && (
              <i
                className={styles.due}
                data-overdue={lane.overdue || undefined}
                style={{ left: percent(lane.due) }}
              />
            )}
          </span>
        </button>
      ))}
      {more > 0 && <p className={styles.more}>…还有 {more} 条未显示（可在下方列表查看）</p>}
    </section>
  );
}
