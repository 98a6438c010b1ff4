/** What the drawer of a story follows beside the run itself. */

import { useEffect, useState } from 'react';
import { WAITING_FOR_ANSWER } from '../../common/agent/live';
import type { CloudWriterEvent } from '../../common/records/cloud-writer';
import { cloudWriterProgress } from '../assistant/cloud-writer';
import { BACKGROUND, invoke } from '../state/request';
import type { ShortRun } from './run-model';
import type { OfferedKnowledge } from './ShortSeedReview';

const POLL_MS = 2000;

/** What the cloud writer is doing, in one line. */
export function useCloudProgress({ cloudRunId, state }: ShortRun): string {
  const [line, setLine] = useState(WAITING_FOR_ANSWER);
  useEffect(() => {
    if (!cloudRunId || state !== 'running') return;
    setLine(WAITING_FOR_ANSWER);
    let shown = true;
    let last: CloudWriterEvent | null = null;
    let timer: ReturnType<typeof setTimeout> | undefined;
    async function poll(id: string) {
      const request = { id, after: last?.seq ?? 0 };
      const events = await invoke('cloud-writer:events', request, BACKGROUND).catch(() => null);
      if (!shown) return;
      last = events?.at(-1) ?? last;
      setLine(cloudWriterProgress(null, last, events === null));
      timer = setTimeout(poll, POLL_MS, id);
    }
    void poll(cloudRunId);
    return () => {
      shown = false;
      clearTimeout(timer);
    };
  }, [cloudRunId, state]);
  return line;
}

const MOST_OFFERED = 20;

/** The knowledge that the creation card would take along; null while there is nothing to choose. */
export function useOfferedKnowledge(
  workspaceId: string,
  isWanted: boolean,
): readonly OfferedKnowledge[] | null {
  const [items, setItems] = useState<readonly OfferedKnowledge[] | null>(null);
  useEffect(() => {
    setItems(null);
    if (!isWanted) return;
    let shown = true;
    const query = { workspaceId, query: '番茄短故事 创作方法 细纲 写法 爆款', stage: 'plan' };
    invoke('knowledge:inject-preview', query).then(
      (found) => {
        const offered = found.items.filter(({ chars, selected }) => chars > 0 || selected);
        if (shown) setItems(offered.slice(0, MOST_OFFERED));
      },
      () => undefined,
    );
    return () => {
      shown = false;
    };
  }, [workspaceId, isWanted]);
  return items;
}
