import { useEffect, useState } from 'react';
import { bookTitleOf } from '../book/book-profile';
import { useBookScope } from '../book/book-scope';
import { useBookProfile, useBookStats, useBooks } from '../book/book-state';
import { isBookStatsLoading } from '../book/book-stats';
import { readStatsOf } from '../book/known-stats';
import { OffShelf } from '../book/OffShelf';
import { isBookResourcesLoading, type PlanningKey } from '../book/resources';
import { bookStatsReadFailures } from '../book/stats-failures';
import { useBookResources } from '../book/use-book-resources';
import { BookBar } from '../shelf/BookBar';
import { BookPlanningDrawer } from '../shelf/joined';
import { useApp } from '../state/app-store';
import { Button } from '../widgets/Button';
import { EmptyState } from '../widgets/EmptyState';
import { IconBook, IconRefresh } from '../widgets/icons';
import { Note } from '../widgets/Note';
import { PageHead } from '../widgets/PageHead';
import { Tabs } from '../widgets/Tabs';
import styles from './BookPage.module.css';
import { bookNotices } from './book-notices';
import { type BookTabContext, useInFront } from './tab-context';
import { isTab, readTab, TABS, writeTab } from './tabs';
import { WritingConsole } from './WritingConsole';

/** Everything that is known of one book. Another book is another page. */
export default function BookPage() {
  const { workspaceId } = useBooks();
  return workspaceId ? <BookPageInner key={workspaceId} workspaceId={workspaceId} /> : <NoBook />;
}

/** `workspaceId`: the space that is worked on, which is no book yet. */
const NoBook = ({ workspaceId }: { workspaceId?: string }) => (
  <div className={styles.page}>
    <PageHead title="作品" />
    {workspaceId && <OffShelf workspaceId={workspaceId} />}
    <EmptyState
      icon={<IconBook size={24} />}
      title="先去「我的书」选一本书"
      action={
        <Button variant="primary" onClick={() => useApp.getState().openMode('write', 'long')}>
          去我的书
        </Button>
      }
    />
  </div>
);

/** The current tab: chosen here, asked for by another page, or the one from last time. */
function useTab(workspaceId: string) {
  const [tab, setTab] = useState(() => readTab(workspaceId));
  const bookId = useBookScope()?.bookId;
  const hint = useApp(({ routeHint }) => routeHint);
  const inFront = useInFront();
  const go = (wanted: string | null) => {
    if (!isTab(wanted)) return;
    setTab(wanted);
    writeTab(workspaceId, wanted);
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: a hint is taken once, when it comes or finds the page in front.
  useEffect(() => {
    if (inFront && hint?.route === 'book') go(useApp.getState().takeRouteHint('book', bookId));
  }, [workspaceId, hint, inFront, bookId]);
  return { tab, go };
}

function BookPageInner({ workspaceId }: { workspaceId: string }) {
  const { books } = useBooks();
  const [profile] = useBookProfile(workspaceId);
  const workspace = useApp(({ workspaces }) => workspaces.find(({ id }) => id === workspaceId));
  const read = useBookStats(workspaceId);
  const { res, loading, readFailed, refresh: refreshResources } = useBookResources(workspaceId);
  const { tab, go } = useTab(workspaceId);
  const [step, setStep] = useState<PlanningKey | null>(null);
  const inFront = useInFront();

  const refresh = () => {
    // In this order: the first marks the statistics as old, and the second joins their reading.
    refreshResources();
    read.refresh();
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: only coming to the front asks for it.
  useEffect(() => {
    if (!inFront) return;
    // A new page reads its resources by itself.
    if (!isBookResourcesLoading(workspaceId)) refresh();
    else if (!isBookStatsLoading(workspaceId)) read.refresh();
  }, [inFront, workspaceId]);

  if (!books.some(({ id }) => id === workspaceId)) return <NoBook workspaceId={workspaceId} />;

  const statsFailed =
    read.readFailed || (read.stats !== null && bookStatsReadFailures(read.stats).length > 0);
  const title = bookTitleOf(profile, workspace?.name ?? '', read.stats?.planTitle);
  const ctx: BookTabContext = {
    workspaceId,
    title,
    res,
    stats: statsFailed ? null : read.stats,
    known: readStatsOf(read.readFailed ? null : read.stats),
    loading: loading || read.loading,
    readFailed,
    has: isTab,
    go,
    editPlanning: setStep,
    refresh,
  };
  const { Body } = TABS.find(({ value }) => value === tab) ?? TABS[0]!;
  return (
    <div className={styles.page}>
      <PageHead title="作品" note={`《${title}》的章节、大纲、人物、故事线、世界观、地点、伏笔都在这里`}>
        <Button icon={<IconRefresh />} disabled={ctx.loading} onClick={refresh}>
          刷新
        </Button>
      </PageHead>
      {bookNotices(ctx, statsFailed).map((notice) => (
        <Note key={notice}>{notice}</Note>
      ))}
      <BookBar compact route="book" />
      <WritingConsole workspaceId={workspaceId} title={title} res={res} />
      <Tabs label="作品页面" value={tab} tabs={TABS} onChange={go} />
      <Body key={tab} ctx={ctx} />
      {step && (
        <BookPlanningDrawer
          workspaceId={workspaceId}
          bookTitle={title}
          initialStep={step}
          onClose={() => setStep(null)}
          onChanged={refresh}
        />
      )}
    </div>
  );
}
