import { bookTitleOf } from '../book/book-profile';
import type { BookRow } from '../book/book-state';
import type { BookStats } from '../book/book-stats';
import { isUnread } from '../book/known-stats';
import { formatWords } from '../book/next-action';
import { Badge } from '../widgets/Badge';
import { IconCheck } from '../widgets/icons';
import { Progress } from '../widgets/Progress';
import { Cover } from './Cover';
import { nextStepOf } from './next-step';
import styles from './PlanBookCard.module.css';

interface PlanBookCardProps {
  book: BookRow;
  stats: BookStats | undefined;
  selected: boolean;
  onSelect: () => void;
}

/** A book of the shelf to choose for a plan. */
export function PlanBookCard({ book, stats, selected, onSelect }: PlanBookCardProps) {
  const { profile, workspace } = book;
  const title = bookTitleOf(profile, workspace.name, stats?.planTitle);
  return (
    <button type="button" className={styles.card} aria-pressed={selected} onClick={onSelect}>
      <span className={styles.head}>
        <Cover name={workspace.name} size="sm" />
        <span className={styles.lines}>
          <b className="book-title two-lines" title={title}>
            《{title}》
          </b>
          <span title={workspace.name}>目标空间：{workspace.name}</span>
        </span>
        {selected && <IconCheck size={16} />}
      </span>
      <span className={styles.badges}>
        {profile.genre && <Badge>{profile.genre}</Badge>}
        {stats && <Badge tone="accent">{stats.chapters > 0 ? '连载中' : '规划中'}</Badge>}
      </span>
      {stats ? (
        <Figures stats={stats} target={profile.targetChapters} />
      ) : (
        <span>{isUnread(book.id) ? '这本书的进度暂时读不到' : '读取这本书的进度…'}</span>
      )}
    </button>
  );
}

function Figures({ stats, target }: { stats: BookStats; target: number | undefined }) {
  const { chapters, words, settledCount, planStep, planTotal } = stats;
  const next = nextStepOf(stats);
  return (
    <>
      {target && <Progress label="已写章数" value={chapters / target} />}
      <span>
        已写 <b>{chapters}</b>
        {target && ` / ${target}`} 章 · {formatWords(words)} · 已结算 {settledCount} 章
      </span>
      {planStep > 0 && (
        <>
          <Progress label="规划进度" value={planTotal > 0 ? planStep / planTotal : 0} />
          <span>
            规划：做到第 <b>{planStep}</b> / {planTotal} 步
          </span>
        </>
      )}
      {next && <span>{next.key === 'write' ? next.text : `下一步：${next.text}`}</span>}
    </>
  );
}
