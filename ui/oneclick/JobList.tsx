import { fmtDuration } from '../state/agent-notices';
import { Disclosure } from '../widgets/Disclosure';
import { IconCheck } from '../widgets/icons';
import { Spinner } from '../widgets/Spinner';
import { describeGroup, groupByChapter, stepNameOf } from './chapter-groups';
import styles from './JobList.module.css';
import { isFinished, nextJob } from './job-run';
import { modeOf, type OneClickJob, type OneClickRun, RUN_NAME } from './run-model';

interface MarkProps {
  job: OneClickJob;
  /** The run's next job. */
  active: boolean;
  paused: boolean;
}

function Mark({ job: { status, isQueued }, active, paused }: MarkProps) {
  const mark = (label: string, sign: React.ReactNode) => (
    <span className={styles.mark} role="img" aria-label={label}>
      {sign}
    </span>
  );
  if (status === 'done') return mark('已完成', <IconCheck size={14} />);
  if (status === 'skipped') return mark('已跳过', '–');
  if (active && status === 'running') {
    if (paused) return mark('已暂停', '❚❚');
    return isQueued ? mark('排队中', '…') : mark('正在做', <Spinner size={13} />);
  }
  return <span className={styles.mark} aria-hidden />;
}

interface JobRowProps extends MarkProps {
  now: number;
  /** In place of the job's own. */
  title?: string;
}

function JobRow({ job, active, paused, now, title = job.title }: JobRowProps) {
  const { status, startedAt, isQueued, note, skills = [] } = job;
  const isWorking = active && status === 'running' && !paused && !isQueued && startedAt !== undefined;
  const names = skills.join('、');
  return (
    <li className={styles.job} data-status={status} aria-current={active ? 'step' : undefined}>
      <Mark job={job} active={active} paused={paused} />
      <span className={styles.title}>{title}</span>
      {isWorking && <span className={styles.time}>{fmtDuration(Math.max(0, now - startedAt))}</span>}
      {isFinished(job) && note && (
        <span className={styles.note} title={note}>
          {note}
        </span>
      )}
      {names && (
        <span className={styles.skills} title={`这一步自动带上的内置写作方法：${names}`}>
          带上：{names}
        </span>
      )}
    </li>
  );
}

interface JobListProps {
  run: OneClickRun;
  now: number;
}

/** All jobs of a run, with what became of each. */
export function JobList({ run, now }: JobListProps) {
  if (modeOf(run) === 'batch') return <BatchJobList run={run} now={now} />;
  const current = nextJob(run);
  const paused = run.state !== 'running';
  return (
    <ol aria-label={`${RUN_NAME[modeOf(run)]}进度`} className={styles.jobs}>
      {run.jobs.map((job) => (
        <JobRow key={job.id} job={job} active={job === current} paused={paused} now={now} />
      ))}
    </ol>
  );
}

function BatchJobList({ run, now }: JobListProps) {
  const current = nextJob(run);
  const paused = run.state !== 'running';
  return (
    <section aria-label="按批连写进度" className={styles.chapters}>
      {groupByChapter(run.jobs).map((group) => {
        const { heading, state, look, done } = describeGroup(group, run);
        const isCurrent = look === 'active' || look === 'paused';
        return (
          <div key={group.jobs[0]!.id} className={styles.chapter} data-look={look}>
            <Disclosure
              open={isCurrent}
              summary={
                <>
                  <b>{heading}</b>
                  <span className={styles.state}>{state}</span>
                  <span className={styles.count}>
                    {done}/{group.jobs.length}
                  </span>
                </>
              }
            >
              <ol className={styles.jobs}>
                {group.jobs.map((job) => (
                  <JobRow
                    key={job.id}
                    job={job}
                    active={job === current}
                    paused={paused}
                    now={now}
                    title={stepNameOf(job)}
                  />
                ))}
              </ol>
            </Disclosure>
          </div>
        );
      })}
    </section>
  );
}
