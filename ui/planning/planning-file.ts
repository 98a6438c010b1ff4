/** Files of a book's planning, read wherever the book is hosted. */

import type { FileText, TreeNode } from '../../common/records/node';
import { isMissingFile } from '../book/writing-file';
import type { Invoke } from '../state/request';

const READ = { readOnly: true };

/** Null only when there is no such file. `node`: the file's own, when the caller holds the folder tree. */
export async function readPlanningFile(
  invoke: Invoke,
  workspaceId: string,
  path: string,
  node?: Pick<TreeNode, 'id'> | null,
): Promise<FileText | null> {
  try {
    return await invoke('file:read', { workspaceId, path, ...READ, ...(node ? { nodeId: node.id } : {}) });
  } catch (error) {
    if (!node && isMissingFile(error)) return null;
    throw error;
  }
}
