import { useEffect, useRef, useState } from 'react';
import type { KnowledgeInjection } from '../../common/records/knowledge';
import { isBookStatsOld, subscribeBookStats } from '../book/book-stats';
import { useApp } from '../state/app-store';
import { latest } from '../state/latest';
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
  const ask = useRef(latest());

  /** `wanted`: exactly these entries; null: the service's own choice. */
  async function run(wanted: ReadonlySet<string> | null) {
    const isCurrent = ask.current();
    setBusy(true);
    setManual(wanted !== null);
    try {
      const arg = trialQuery(workspaceId, query, wanted, answer?.items ?? []);
      const next = await invoke('knowledge:inject-preview', arg);
      if (!isCurrent()) return;
      setAnswer(next);
      setChecked(new Set(next.items.filter(({ selected }) => selected).map(({ entryId }) => entryId)));
    } catch (error) {
      if (isCurrent()) handleError(error);
    }
    if (isCurrent()) setBusy(false);
  }

  // biome-ignore lint/correctness/useExhaustiveDependencies: another book starts anew, nothing else does.
  useEffect(() => {
    void run(null);
    return () => {
      ask.current();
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
    const ask = latest();
    const load = async () => {
      const isCurrent = ask();
      const next = await loadRecaps(invoke, workspaceId).catch(() => null);
      if (!isCurrent()) return;
      setLoaded(next);
      setTicked(new Set(next?.recaps.map(({ chapter }) => chapter)));
    };
    void load();
    const unsubscribe = subscribeBookStats((changed) => {
      if (changed === workspaceId && isBookStatsOld(workspaceId)) void load();
    });
    return () => {
      ask();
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
