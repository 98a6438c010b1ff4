import { chapterHeadName } from '../../common/chapters';
import { Button } from '../widgets/Button';
import { Checkbox } from '../widgets/Checkbox';
import { EmptyState } from '../widgets/EmptyState';
import { VirtualEntries } from '../widgets/VirtualEntries';
import styles from './parts.module.css';
import type { SettleSession } from './settle-session';
import { latestChapter, type SettleState, shownChapters } from './settle-state';

interface PanelProps {
  session: SettleSession;
  state: SettleState;
}

/** The chapters of the book, to settle one of them. */
export function PickPanel({ session, state }: PanelProps) {
  const { loading, sourceError, allCands, chapterDir, showAll, picked, reading, busy } = state;
  const chapters = shownChapters(state);
  if (loading && allCands.length === 0) return <EmptyState kind="loading" title="正在扫描空间文件…" />;
  if (chapters.length === 0) {
    if (sourceError) return null;
    return (
      <EmptyState title="还没有可以结算的章节">
        没找到按「第N章」命名的正文文件。章节文件名形如 <code>第001章_断骨.md</code> 或{' '}
        <code>001-断骨.md</code>。
      </EmptyState>
    );
  }
  const all = allCands.length;
  return (
    <section className={styles.panel} aria-label="选章节">
      <div className={styles.row}>
        <p>
          共 {chapters.length} 章{picked && ` · 已选第 ${picked.ch} 章`} · 最新第 {latestChapter(chapters)} 章
        </p>
        <p className={styles.dim}>
          {showAll ? (
            `显示全部 ${all} 个疑似章节（含资料目录里的编号文档）`
          ) : (
            <>正文目录：{chapterDir ? <code>{chapterDir}</code> : '（未识别）'}</>
          )}
        </p>
        <div className={styles.push}>
          <Checkbox checked={showAll} onChange={(on) => session.store.setState({ showAll: on })}>
            显示全部 {all} 个
          </Checkbox>
        </div>
      </div>
      <VirtualEntries
        label="章节"
        kind="buttons"
        className={styles.chapters}
        entries={chapters}
        idOf={({ path }) => path}
        height={42}
        cardWidth={200}
        place={String(showAll)}
        startId={picked?.path ?? chapters.at(-1)?.path}
      >
        {(chapter, props) => (
          <Button
            {...props}
            className={styles.chapter}
            title={chapter.path}
            aria-pressed={chapter.path === picked?.path}
            disabled={reading || busy}
            onClick={() => void session.pick(chapter)}
          >
            <b>第{chapter.ch}章</b>
            <span>{chapterHeadName(chapter.name)}</span>
          </Button>
        )}
      </VirtualEntries>
    </section>
  );
}
