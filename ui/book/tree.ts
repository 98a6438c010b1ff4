import type { TreeNode } from '../../common/records/node';
import type { Invoke, RequestOptions } from '../state/request';

/** As deep as anything that the pages look for in a book's folder. */
const DEPTH = 6;

/** What lies in a book's folder. */
export const readTree = (
  invoke: Invoke,
  workspaceId: string,
  options?: RequestOptions,
): Promise<readonly TreeNode[]> => invoke('node:tree', { workspaceId, depth: DEPTH }, options);
