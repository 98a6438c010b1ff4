import { useCallback, useEffect, useRef, useState } from 'react';
import type { KnowledgeBase, KnowledgeEntryRow } from '../../common/records/knowledge';
import { useApp } from '../state/app-store';
import { onBackOnline } from '../state/back-online';
import { latest } from '../state/latest';
import { BACKGROUND, invoke } from '../state/request';
import { askText, type PromptQuestion } from '../widgets/prompt';
import { isOwnReferenceBase } from './study-entry';

interface BaseOptions {
  readonly workspaceId?: string | null;
  /** Chosen first, when a base is called so. */
  readonly preferred?: RegExp;
  /** Asks for the name of a new base. */
  readonly question: PromptQuestion;
  readonly created?: string;
}

export type ReferenceBases = ReturnType<typeof useReferenceBases>;

/** The author's own reference bases, with the one that a study goes into; read anew whenever the screen comes up. */
export function useReferenceBases(
  active: boolean,
  { workspaceId, preferred, question, created }: BaseOptions,
) {
  const [bases, setBases] = useState<readonly KnowledgeBase[]>([]);
  const [baseId, setBaseId] = useState<string | null>(null);
  /** Why nothing is known yet; empty once the bases were read. */
  const [unread, setUnread] = useState('读取中…');
  const ask = useRef(latest());

  const load = useCallback(
    async (wanted?: string) => {
      const isCurrent = ask.current();
      const arg = workspaceId ? { workspaceId } : {};
      const reply = await invoke('knowledge:bases', arg, BACKGROUND).catch(() => null);
      if (!isCurrent()) return;
      // Bases that could not be listed are still there.
      if (!reply) return setUnread((before) => before && '参考库暂时读不到');
      setUnread('');
      const own = reply.items.filter(isOwnReferenceBase);
      setBases(own);
      setBaseId((chosen) => {
        const kept = own.find(({ id }) => id === (wanted ?? chosen));
        return (kept ?? own.find(({ name }) => preferred?.test(name)) ?? own[0])?.id ?? null;
      });
    },
    [workspaceId, preferred],
  );
  useEffect(() => {
    if (!active) return;
    void load();
    return onBackOnline(() => void load());
  }, [active, load]);

  async function create(): Promise<void> {
    const { showToast, handleError } = useApp.getState();
    const name = await askText(question);
    if (!name) return;
    try {
      const { id } = await invoke('knowledge:base-create', { name, kind: 'reference' });
      await load(id);
      if (created) showToast('ok', created);
    } catch (error) {
      handleError(error);
    }
  }

  return { bases, unread, baseId, choose: setBaseId, reload: load, create };
}

/** What a base holds already. `after`: a text that changes with every save. */
export function useBaseEntries(active: boolean, baseId: string | null, after: string) {
  const [entries, setEntries] = useState<readonly KnowledgeEntryRow[]>([]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a save adds an entry.
  useEffect(() => {
    if (!active) return;
    let isCurrent = true;
    const show = (items: readonly KnowledgeEntryRow[]) => {
      if (isCurrent) setEntries(items);
    };
    if (!baseId) show([]);
    else {
      invoke('knowledge:entries', { baseId }, BACKGROUND).then(
        ({ items }) => show(items),
        () => show([]),
      );
    }
    return () => {
      isCurrent = false;
    };
  }, [active, baseId, after]);
  return entries;
}
