import { useState } from 'react';
import { useBookStats } from '../book/book-state';
import { useApp } from '../state/app-store';
import { invoke } from '../state/request';
import { Button } from '../widgets/Button';
import { Note } from '../widgets/Note';
import { renewSegment } from './renew-segment';

interface StaleSegmentsProps {
  workspaceId: string;
  /** Of the book. */
  title: string;
}

/** The plans still ahead that were made before the synopsis was changed. */
export function StaleSegments({ workspaceId, title }: StaleSegmentsProps) {
  const stale = useBookStats(workspaceId).stats?.horizon.stale ?? [];
  const [busy, setBusy] = useState(false);

  async function renew(name: string) {
    const { showToast, handleError, handToAgentWindow: hand } = useApp.getState();
    setBusy(true);
    try {
      const copy = await renewSegment({ invoke, hand, now: () => new Date() }, workspaceId, title, name);
      showToast('ok', `已交给助手重新规划，原来的规划另存在 ${copy}`);
    } catch (error) {
      handleError(error);
    } finally {
      setBusy(false);
    }
  }

  return stale.map((name) => (
    <Note
      key={name}
      action={
        <Button size="sm" disabled={busy} onClick={() => void renew(name)}>
          让助手重新规划这一段
        </Button>
      }
    >
      简介改过了：分段规划「{name.replace(/\.md$/, '')}」还是按旧锚点卡做的，需要复核。
    </Note>
  ));
}
