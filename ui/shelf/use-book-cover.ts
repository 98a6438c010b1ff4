import { useEffect, useState } from 'react';
import { onCatalogueChange } from '../book/catalogue-changes';
import { latest } from '../state/latest';
import { BACKGROUND, invoke, on } from '../state/request';

/** A book's cover as a data URL; empty while there is none. It follows what is saved here and elsewhere. */
export function useBookCover(workspaceId: string): string {
  const [cover, setCover] = useState({ workspaceId, dataUrl: '' });

  useEffect(() => {
    const ask = latest();
    let knownVersion: string | undefined;
    const load = async () => {
      const isCurrent = ask();
      try {
        const arg = { workspaceId, ...(knownVersion && { knownVersion }) };
        const { baseVersion, unchanged, dataUrl } = await invoke('book-cover:get', arg, BACKGROUND);
        if (!isCurrent()) return;
        knownVersion = baseVersion || undefined;
        if (!unchanged) setCover({ workspaceId, dataUrl });
      } catch {
        // The last cover stays.
      }
    };
    const stops = [
      on('book-cover:changed', (push) => {
        if (push.workspaceId === workspaceId) void load();
      }),
      onCatalogueChange((changed) => changed === workspaceId && void load()),
    ];
    void load();
    return () => {
      ask();
      for (const stop of stops) stop();
    };
  }, [workspaceId]);

  return cover.workspaceId === workspaceId ? cover.dataUrl : '';
}
