import { useCallback, useEffect, useState } from 'react';
import { type GeneEntry, listMyGenes, listMyResearch, type ResearchEntry } from '../chapter/digests';
import { useApp } from '../state/app-store';
import { useReadAgain } from '../state/back-online';
import { invoke } from '../state/request';

interface Materials {
  readonly status: 'loading' | 'ready' | 'error';
  /** Styles and voices. */
  readonly genes: readonly GeneEntry[];
  readonly research: readonly ResearchEntry[];
}

/** The author's own studies of style, voice and structure; read anew whenever another tab comes to the front. */
export function useMaterials(): Materials & { reload(): void } {
  const [materials, setMaterials] = useState<Materials>({ status: 'loading', genes: [], research: [] });
  const [round, setRound] = useState(0);
  const activeTab = useApp((app) => app.activeTab);

  // biome-ignore lint/correctness/useExhaustiveDependencies: another page may have changed them.
  useEffect(() => {
    let isCurrent = true;
    const settle = (change: Partial<Materials>) => {
      if (isCurrent) setMaterials((was) => ({ ...was, ...change }));
    };
    settle({ status: 'loading' });
    Promise.all([listMyGenes(invoke), listMyResearch(invoke)]).then(
      ([genes, research]) => settle({ status: 'ready', genes, research }),
      () => settle({ status: 'error' }),
    );
    return () => {
      isCurrent = false;
    };
  }, [activeTab, round]);

  const reload = useCallback(() => setRound((count) => count + 1), []);
  useReadAgain(materials.status === 'error', reload);
  return { ...materials, reload };
}
