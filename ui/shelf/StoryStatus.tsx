import type { BookStats } from '../book/book-stats';
import { canBackfill, growthCardLines } from '../book/next-action';
import { useOneClick } from '../oneclick/one-click-store';
import { Button } from '../widgets/Button';
import { IconAlert } from '../widgets/icons';
import { GrowthBanners } from './GrowthBanners';
import { HooksCard, ResolvedCard } from './HookCards';
import { StatusCard } from './StatusCard';
import styles from './StoryStatus.module.css';
import { stateLines, unsettledText } from './story-texts';
import { ThrillsCard } from './ThrillsCard';

interface StoryStatusProps {
  stats: BookStats;
  bookTitle?: string;
  onOpenLedger: () => void;
  onSettle?: () => void;
}

/** What the ledgers of a book tell its author. */
export function StoryStatus({ stats, bookTitle, onOpenLedger, onSettle }: StoryStatusProps) {
  const { unsettled } = stats;
  const lines = stateLines(stats);
  return (
    <section className={styles.status} aria-label="故事状态">
      {unsettled.length > 0 && (
        <p className={styles.banner}>
          <IconAlert size={15} />
          <span>{unsettledText(unsettled)}</span>
          {onSettle && (
            <Button size="sm" onClick={onSettle}>
              去结算
            </Button>
          )}
        </p>
      )}
      {lines.length > 0 && (
        <ul className={styles.states}>
          {lines.map(({ label, text, alarm }) => (
            <li key={label} data-alarm={alarm}>
              {label}
              <b>{text}</b>
            </li>
          ))}
        </ul>
      )}
      <Growth stats={stats} bookTitle={bookTitle || '未命名'} />
      <div className={styles.cards}>
        <HooksCard stats={stats} onOpenLedger={onOpenLedger} />
        <ResolvedCard stats={stats} />
        <ThrillsCard stats={stats} />
      </div>
    </section>
  );
}

function Growth({ stats, bookTitle }: { stats: BookStats; bookTitle: string }) {
  const { workspaceId, growth, currentChapter } = stats;
  if (growth.has) {
    return (
      <StatusCard title="成长阶梯" count="阶段约束">
        {growthCardLines(growth, currentChapter).map((line) => (
          <p key={line}>{line}</p>
        ))}
        <GrowthBanners stats={stats} bookTitle={bookTitle} />
      </StatusCard>
    );
  }
  if (!growth.known || !canBackfill(stats).ok) return null;
  return (
    <StatusCard title="这本书还没有成长阶梯" count="存量书接入">
      <div className={styles.offer}>
        <p>补上之后，写作包会带当前阶段，并校验越级、资源凭空出现（只补最近几章的成长记录，不动正文）</p>
        <Button size="sm" onClick={() => useOneClick.getState().open(workspaceId, 'backfill')}>
          补成长阶梯
        </Button>
      </div>
    </StatusCard>
  );
}
