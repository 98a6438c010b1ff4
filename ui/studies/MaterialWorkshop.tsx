import { useEffect, useState } from 'react';
import { BookScopeContext } from '../book/book-scope';
import { useWriteWorkspace } from '../book/book-state';
import { MaterialLibrary } from '../knowledge/MaterialLibrary';
import { ModelRoutesButton } from '../settings/ModelRoutesButton';
import { BookBar } from '../shelf/BookBar';
import { useApp } from '../state/app-store';
import { EmptyState } from '../widgets/EmptyState';
import { IconBook, IconTag } from '../widgets/icons';
import { LazyPage } from '../widgets/LazyPage';
import { PageHead } from '../widgets/PageHead';
import { Tabs } from '../widgets/Tabs';
import styles from './MaterialWorkshop.module.css';
import { ActiveContext, MODES } from './study-screens';

/** Materials for the current book: to choose from libraries, or to win from reference books. */
export default function MaterialWorkshop() {
  const { workspaceId } = useWriteWorkspace();
  const [visitedBooks, setVisitedBooks] = useState<readonly string[]>([]);
  const isNew = workspaceId !== null && !visitedBooks.includes(workspaceId);
  const books = isNew ? [...visitedBooks, workspaceId] : visitedBooks;
  useEffect(() => {
    if (isNew) setVisitedBooks((before) => [...before, workspaceId]);
  }, [isNew, workspaceId]);

  return (
    <div className={styles.page}>
      <PageHead
        title="素材工坊"
        icon={<IconTag size={20} />}
        note="挑选官方和个人素材，或研究参考书；选择的素材可用于当前书的规划与写作"
      >
        <ModelRoutesButton workspaceId={workspaceId} />
      </PageHead>
      <BookBar compact note="官方和个人素材可加入当前书；研究参考书时，结果存进你的个人知识库" />
      {/* Every book keeps its page: a study that runs for one goes on while another is in front. */}
      {books.map((bookId) => (
        <BookScopeContext key={bookId} value={{ tabKey: 'workshop', bookId }}>
          <MaterialWorkshopInner bookActive={bookId === workspaceId} />
        </BookScopeContext>
      ))}
      {workspaceId === null && <MaterialWorkshopInner bookActive />}
    </div>
  );
}

type View = 'official' | 'personal' | 'research';

const VIEWS = [
  { value: 'official', label: '官方素材' },
  { value: 'personal', label: '我的素材' },
  { value: 'research', label: '研究参考书' },
] as const;

/** The workshop of one book. */
function MaterialWorkshopInner({ bookActive }: { bookActive: boolean }) {
  const { workspaceId } = useWriteWorkspace();
  const [view, setView] = useState<View>('official');
  const [mode, setMode] = useState('style');
  const [visited, setVisited] = useState<readonly string[]>(['style']);
  const pageActive = useApp((app) => bookActive && app.route === 'workshop');
  const hint = useApp(({ routeHint }) => (routeHint?.route === 'workshop' ? routeHint : null));

  const choose = (key: string) => {
    setMode(key);
    setVisited((before) => (before.includes(key) ? before : [...before, key]));
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: a hint is taken once, when it comes or finds the page in front.
  useEffect(() => {
    if (!pageActive || !hint) return;
    if (MODES.some(({ key }) => key === hint.mode)) {
      setView('research');
      choose(hint.mode);
    }
    useApp.getState().takeRouteHint('workshop');
  }, [pageActive, hint]);

  return (
    <div className={styles.inner} hidden={!bookActive}>
      <Tabs<View> label="素材来源" value={view} tabs={VIEWS} onChange={setView} />
      {view !== 'research' && workspaceId && (
        <MaterialLibrary
          key={`${workspaceId} ${view}`}
          workspaceId={workspaceId}
          source={view}
          active={pageActive}
        />
      )}
      {view !== 'research' && !workspaceId && (
        <EmptyState icon={<IconBook size={22} />} title="请先选择一本书，再浏览和选用素材。" />
      )}
      <div className={styles.research} hidden={view !== 'research'}>
        <div className={styles.modes}>
          {MODES.map(({ key, label, description, icon: ModeIcon }) => (
            <button key={key} type="button" aria-pressed={key === mode} onClick={() => choose(key)}>
              <ModeIcon size={17} />
              <span>
                <b>{label}</b>
                <span>{description}</span>
              </span>
            </button>
          ))}
        </div>
        {MODES.filter(({ key }) => visited.includes(key)).map(({ key, page }) => (
          <div key={key} hidden={key !== mode}>
            <ActiveContext value={pageActive && view === 'research' && key === mode}>
              <LazyPage load={page} />
            </ActiveContext>
          </div>
        ))}
      </div>
    </div>
  );
}
