import { isWithin, parentOf } from '../../common/paths';
import type { NodeEntry } from '../../common/records/node';
import type { NodeChange } from './NodeContextMenu';

/** One folder of the path that is shown. */
export interface Column {
  readonly path: string;
  readonly items: readonly NodeEntry[];
}

/** The folders from the workspace's root down to a path, both included. */
export const chainOf = (path: string): string[] =>
  path === '' ? [''] : ['', ...path.split('/').map((_, at, all) => all.slice(0, at + 1).join('/'))];

/** Where the user is after a change: a folder that was renamed takes them along, one that is gone leaves them above. */
export function placeAfter(change: NodeChange, current: string): string {
  if (!isWithin(current, change.path)) return current;
  return change.op === 'delete' ? parentOf(change.path) : change.newPath + current.slice(change.path.length);
}
