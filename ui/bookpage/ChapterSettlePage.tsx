import { useEffect, useState } from 'react';
import { useBookScope } from '../book/book-scope';
import { useWriteWorkspace } from '../book/book-state';
import { ImportRebuild } from '../settle/ImportRebuild';
import { isSettleMode, type SettleMode, SettleModeTabs } from '../settle/SettleModeTabs';
import { SingleSettle } from '../settle/SingleSettle';
import { BookBar } from '../shelf/BookBar';
import { useApp } from '../state/app-store';

/** Another book starts with another page: nothing of the one before is left on it. */
export default function ChapterSettlePage() {
  const { workspaceId } = useWriteWorkspace();
  return <ChapterSettleModes key={workspaceId ?? 'none'} />;
}

function ChapterSettleModes() {
  const [mode, setMode] = useState<SettleMode>('single');
  const [isBatchOpen, setBatchOpen] = useState(false);
  const bookId = useBookScope()?.bookId;
  const hint = useApp((app) => app.routeHint);

  const show = (next: SettleMode) => {
    setMode(next);
    if (next === 'batch') setBatchOpen(true);
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: a hint is taken once, when it comes.
  useEffect(() => {
    const wanted = hint?.route === 'settle' ? useApp.getState().takeRouteHint('settle', bookId) : null;
    if (isSettleMode(wanted)) show(wanted);
  }, [hint, bookId]);

  const bookBar = <BookBar route="settle" />;
  const tabs = <SettleModeTabs mode={mode} onChange={show} />;
  // Each mode keeps what it shows while the author looks at the other.
  return (
    <>
      <div hidden={mode !== 'single'}>
        <SingleSettle bookBar={bookBar} tabs={tabs} />
      </div>
      {isBatchOpen && (
        <div hidden={mode !== 'batch'}>
          <ImportRebuild bookBar={bookBar} tabs={tabs} />
        </div>
      )}
    </>
  );
}
