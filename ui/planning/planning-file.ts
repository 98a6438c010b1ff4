/** Files of a book's planning, read wherever the book is hosted. */

import { codeOf } from '../../common/errors';
import type { FileText, TreeNode } from '../../common/records/node';
import { readTree } from '../book/tree';
import { findNodeByPath } from '../knowledge/shelf-book';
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
    const code = codeOf(error);
    if (node) throw error;
    if (code === 'ENOENT' || code === 'NOT_FOUND') return null;
    if (code !== 'FILE_NOT_AVAILABLE') throw error;
    const place = await invoke('file:abs-path', { workspaceId, path });
    if (place.bound && place.exists) throw error;
    if (place.bound) return null;
    const tree = await readTree(invoke, workspaceId);
    const listed = findNodeByPath(tree, path);
    return listed ? invoke('file:read', { workspaceId, path, ...READ, nodeId: listed.id }) : null;
  }
}
