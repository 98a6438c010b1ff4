import { useEffect, useState } from 'react';
import { useApp } from '../shell/app-store';
import { useBookScope } from '../shell/book-scope';
import { useWriteWorkspace } from '../shell/book-state';
import { ImportRebuild } from './ImportRebuild';
import { isSettleMode, type SettleMode, SettleModeTabs } from './SettleModeTabs';
import { SingleSettle } from './SingleSettle';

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

  const tabs = <SettleModeTabs mode={mode} onChange={show} />;
  // Each mode keeps what it shows while the author looks at the other.
  return (
    <>
      <div hidden={mode !== 'single'}>
        <SingleSettle tabs={tabs} />
      </div>
      {isBatchOpen && (
        <div hidden={mode !== 'batch'}>
          <ImportRebuild tabs={tabs} />
        </div>
      )}
    </>
  );
}
