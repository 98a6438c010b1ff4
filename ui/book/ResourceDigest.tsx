import { Button } from '../widgets/Button';
import { Card } from '../widgets/Card';
import { Dim } from '../widgets/Dim';
import { Note } from '../widgets/Note';
import { DIGEST } from './digest-cards';
import styles from './ResourceDigest.module.css';
import { limitNote } from './resource-gaps';
import { useBookResources } from './use-book-resources';

interface ResourceDigestProps {
  workspaceId: string;
  /** With both of these a card leads to its tab. */
  has?: (tab: string) => boolean;
  onGo?: (tab: string) => void;
}

/** What is known of a book's world, characters, places and storyline, at a glance. */
export function ResourceDigest({ workspaceId, has, onGo }: ResourceDigestProps) {
  const { res, loading, readFailed } = useBookResources(workspaceId);
  const limit = res && limitNote(res);
  return (
    <div className={styles.digest}>
      {res && readFailed && <Note>刷新失败，当前显示上次读到的作品资源。</Note>}
      {limit && <Note>{limit}</Note>}
      {res?.summaryWindow && (
        <Note>
          地点等结算记录只统计最近 {res.summaryWindow.limit} 个已结算章的摘要（从第{' '}
          {res.summaryWindow.fromChapter} 章起）。
        </Note>
      )}
      <div className={styles.cards}>
        {DIGEST.map(({ tab, title, cardOf }) => {
          const card = res && cardOf(res);
          return (
            <Card
              key={tab}
              title={card && card.count !== null ? `${title} · 共 ${card.count} 个` : title}
              actions={
                onGo &&
                has?.(tab) && (
                  <Button size="sm" variant="ghost" aria-label={`${title}：看全部`} onClick={() => onGo(tab)}>
                    看全部 →
                  </Button>
                )
              }
            >
              {card?.hint && <Dim>{card.hint}</Dim>}
              {card && card.rows.length > 0 ? (
                <ul className={styles.rows}>
                  {card.rows.map((row) => (
                    <li key={row} title={row}>
                      {row}
                    </li>
                  ))}
                </ul>
              ) : (
                <Dim>{card ? card.empty : loading ? '读取中…' : '暂时读不到'}</Dim>
              )}
            </Card>
          );
        })}
      </div>
    </div>
  );
}
