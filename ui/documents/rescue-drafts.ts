import { codeOf } from '../../common/errors';
import { ownCopyPath } from '../../common/own-copy';
import { nameOf } from '../../common/paths';
import { BACKGROUND, type Invoke } from '../state/request';
import { unsavedFiles, windowDrafts } from './drafts';

/** Unsaved text whose file is gone can be opened nowhere: it becomes a file of its own. Answers the names. */
export async function rescueDrafts(invoke: Invoke, workspaceId: string): Promise<string[]> {
  const saved: string[] = [];
  for (const { nodeId, path, text, at } of unsavedFiles(workspaceId)) {
    const isGone = await invoke('node:get', { id: nodeId }, BACKGROUND).then(
      () => false,
      // Any other failure says nothing about the file.
      (error) => codeOf(error) === 'NOT_FOUND',
    );
    if (!isGone) continue;
    const target = ownCopyPath(path, at);
    const written = await invoke('file:write', { workspaceId, path: target, text, createOnly: true }).then(
      () => true,
      // An earlier start has written it, and ended before the text was let go of.
      (error) => codeOf(error) === 'FILE_EXISTS',
    );
    if (!written) continue;
    await windowDrafts(workspaceId).remove(nodeId);
    saved.push(nameOf(target));
  }
  return saved;
}
