import { useEffect, useRef, useState } from 'react';
import type { KnowledgeInjection } from '../../common/records/knowledge';
import { isBookStatsFresh, subscribeBookStats } from '../book/book-stats';
import { useApp } from '../state/app-store';
import { invoke } from '../state/request';
import { trialQuery } from './injection';
import { loadRecaps, type Recaps } from './recaps';

const handleError = (error: unknown) => useApp.getState().handleError(error);

/** Asks the service what it would inject; nothing is saved by that. */
export function useTrial(workspaceId: string) {
  const [answer, setAnswer] = useState<KnowledgeInjection | null>(null);
  const [checked, setChecked] = useState<ReadonlySet<string>>(new Set());
  const [manual, setManual] = useState(false);
  const [busy, setBusy] = useState(false);
  const [query, setQuery] = useState('');
  const asked = useRef(0);

  /** `wanted`: exactly these entries; null: the service's own choice. */
  async function run(wanted: ReadonlySet<string> | null) {
    asked.current += 1;
    const turn = asked.current;
    setBusy(true);
    setManual(wanted !== null);
    try {
      const arg = trialQuery(workspaceId, query, wanted, answer?.items ?? []);
      const next = await invoke('knowledge:inject-preview', arg);
      if (turn !== asked.current) return;
      setAnswer(next);
      setChecked(new Set(next.items.filter(({ selected }) => selected).map(({ entryId }) => entryId)));
    } catch (error) {
      if (turn === asked.current) handleError(error);
    }
    if (turn === asked.current) setBusy(false);
  }

  // biome-ignore lint/correctness/useExhaustiveDependencies: another book starts anew, nothing else does.
  useEffect(() => {
    void run(null);
    return () => {
      asked.current += 1;
    };
  }, [workspaceId]);

  return {
    answer,
    checked,
    manual,
    busy,
    query,
    setQuery,
    again: () => void (busy || run(manual ? checked : null)),
    automatic: () => void run(null),
    toggle(entryId: string) {
      const next = new Set(checked);
      if (!next.delete(entryId)) next.add(entryId);
      setChecked(next);
      void run(next);
    },
  };
}

/** What happened in the last chapters, read again when one of them was settled. */
export function useRecaps(workspaceId: string) {
  const [loaded, setLoaded] = useState<Recaps | null>(null);
  const [ticked, setTicked] = useState<ReadonlySet<number>>(new Set());
  useEffect(() => {
    let turn = 0;
    const load = async () => {
      turn += 1;
      const own = turn;
      const next = await loadRecaps(invoke, workspaceId).catch(() => null);
      if (own !== turn) return;
      setLoaded(next);
      setTicked(new Set(next?.recaps.map(({ chapter }) => chapter)));
    };
    void load();
    const unsubscribe = subscribeBookStats((changed) => {
      if (changed === workspaceId && !isBookStatsFresh(workspaceId)) void load();
    });
    return () => {
      turn += 1;
      unsubscribe();
    };
  }, [workspaceId]);
  return {
    loaded,
    ticked,
    /** The recaps that go along. */
    chosen: (loaded?.recaps ?? []).filter(({ chapter }) => ticked.has(chapter)),
    toggle(chapter: number) {
      const next = new Set(ticked);
      if (!next.delete(chapter)) next.add(chapter);
      setTicked(next);
    },
  };
}
