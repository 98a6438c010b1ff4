import { useCallback, useEffect, useState } from 'react';
import { messageOf } from '../../common/errors';
import type { WorkspaceListItem } from '../../common/records/workspace';
import { useReadAgain } from '../state/back-online';
import { bookFolderOf } from '../state/host-state';
import { invoke } from '../state/request';
import type { Blueprint } from './blueprint';
import { readBlueprint } from './blueprint-file';
import { type BookPlace, checkApplicable, type NotApplicable } from './landing';

type LaunchCheck =
  | { readonly kind: 'checking' }
  | { readonly kind: 'failed'; readonly message: string }
  | { readonly kind: 'no'; readonly reason: NotApplicable }
  /** With the blueprint that is there, or why it cannot be read. */
  | { readonly kind: 'ready'; readonly blueprint: Blueprint | null; readonly unreadable: string };

const CHECKING: LaunchCheck = { kind: 'checking' };

async function check(ws: string, place: BookPlace) {
  const applicable = await checkApplicable(invoke, ws, place);
  if (!applicable.ok) return { kind: 'no', reason: applicable.reason } as const;
  try {
    return { kind: 'ready', blueprint: await readBlueprint(invoke, ws), unreadable: '' } as const;
  } catch (error) {
    return { kind: 'ready', blueprint: null, unreadable: messageOf(error) } as const;
  }
}

/** Whether blueprint mode is for this book, asked again whenever its place changes. */
export function useLaunchCheck(workspace: WorkspaceListItem | undefined) {
  const [state, setState] = useState<LaunchCheck>(CHECKING);
  const [tries, setTries] = useState(0);
  const { id, storageMode } = workspace ?? {};
  const localPath = bookFolderOf(workspace);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another try asks the same again.
  useEffect(() => {
    setState(CHECKING);
    if (!id) return;
    let isWanted = true;
    check(id, { storageMode, localPath })
      .catch((error): LaunchCheck => ({ kind: 'failed', message: messageOf(error) }))
      .then((result) => isWanted && setState(result));
    return () => {
      isWanted = false;
    };
  }, [id, storageMode, localPath, tries]);
  const retry = useCallback(() => setTries((count) => count + 1), []);
  useReadAgain(state.kind === 'failed', retry);
  return { state, retry };
}
