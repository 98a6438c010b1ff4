import { useEffect } from 'react';
import { onCatalogueChange } from './catalogue-changes';

/**
 * Calls `refresh` when the catalogue of a book has changed: new files are in it a moment after they are written. An engine that
 * comes to rest without a change may have been without the service before, and so may the page.
 */
export function useCatalogueChanges(workspaceId: string | null | undefined, refresh: () => void): void {
  useEffect(() => {
    if (!workspaceId) return;
    return onCatalogueChange((changed) => changed === workspaceId && refresh());
  }, [workspaceId, refresh]);
}
