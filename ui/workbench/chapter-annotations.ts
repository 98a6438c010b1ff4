import { useCallback, useEffect, useRef, useState } from 'react';
import { reasonOf } from '../../common/errors';
import type { Annotation } from '../../common/records/annotation';
import type { ServerEvent } from '../../common/records/server-event';
import { ANNOTATION_EVENTS, isAgentActive } from '../documents/annotation-model';
import { useApp } from '../state/app-store';
import { latest } from '../state/latest';
import { BACKGROUND, fetchPages, invoke, on } from '../state/request';

const PAGE_SIZE = 30;
const BURST_MS = 350;
const LIVE_MS = 3_000;

/** Whether an event tells of a file's annotations. One that names no file may. */
const concerns = (event: ServerEvent, nodeId: string): boolean =>
  ANNOTATION_EVENTS.includes(event.t) && (('nodeId' in event && event.nodeId) || nodeId) === nodeId;

interface List {
  readonly items: readonly Annotation[];
  /** Null until they have been read. */
  readonly total: number | null;
  readonly hasMore: boolean;
  readonly loading: boolean;
  readonly error: string;
}

const isLive = (annotation: Annotation) => annotation.status === 'processing' || isAgentActive(annotation);

/** The annotations of one file, kept up to date. Make the component anew for another file. */
export function useChapterAnnotations(nodeId: string) {
  const [list, setList] = useState<List>({
    items: [],
    total: null,
    hasMore: false,
    loading: true,
    error: '',
  });
  const wanted = useRef(PAGE_SIZE);
  const ask = useRef(latest());
  const isKnown = useRef(false);

  /** A list that is shown stays when reading it again by itself fails; an unread one is no empty one. */
  const load = useCallback(
    async (by: 'author' | 'itself'): Promise<void> => {
      const isCurrent = ask.current();
      const settle = (change: Partial<List>) => {
        if (isCurrent()) setList((was) => ({ ...was, ...change, loading: false }));
      };
      try {
        const options = { background: by === 'itself' };
        const page = await fetchPages(
          'annotation:list',
          { fileId: nodeId },
          PAGE_SIZE,
          wanted.current,
          options,
        );
        const { items, hasMore, total } = page;
        isKnown.current = true;
        settle({ items, hasMore, total, error: '' });
      } catch (error) {
        const message = reasonOf(error, '批注读取失败');
        settle(by === 'author' || !isKnown.current ? { error: message } : {});
      }
    },
    [nodeId],
  );
  const refresh = useCallback(() => load('itself'), [load]);

  useEffect(() => {
    void load('author');
    let burst: ReturnType<typeof setTimeout> | undefined;
    const soon = () => {
      clearTimeout(burst);
      burst = setTimeout(() => void load('itself'), BURST_MS);
    };
    const silence = [
      on('ws:event', (event) => concerns(event, nodeId) && soon()),
      on('ws:state', ({ state }) => state === 'online' && soon()),
    ];
    return () => {
      ask.current();
      clearTimeout(burst);
      for (const stop of silence) stop();
    };
  }, [nodeId, load]);

  const isActive = list.items.some(isLive);
  useEffect(() => {
    if (!isActive) return;
    const timer = setInterval(() => {
      if (!document.hidden) void load('itself');
    }, LIVE_MS);
    return () => clearInterval(timer);
  }, [isActive, load]);

  useLiveTasks(list.items);

  return {
    ...list,
    isActive,
    refresh,
    retry: () => void load('author'),
    loadMore() {
      wanted.current += PAGE_SIZE;
      void load('author');
    },
  };
}

/** Learns what tasks are doing that began before this window heard of them. */
function useLiveTasks(annotations: readonly Annotation[]): void {
  const ids = annotations.flatMap((one) => (isAgentActive(one) && one.agentTaskId) || []).join('\n');
  useEffect(() => {
    for (const taskId of ids.split('\n')) {
      const isKnown = () => Boolean(useApp.getState().agentActivities[taskId]);
      if (!taskId || isKnown()) continue;
      invoke('agent-live:snapshot', { taskId }, BACKGROUND).then(
        ({ snapshot }) => {
          if (!snapshot || isKnown()) return;
          useApp.getState().applyAgentTaskPush({ taskId, workspaceId: snapshot.workspaceId, snapshot });
        },
        () => {},
      );
    }
  }, [ids]);
}
