import { MANUSCRIPT_EXT } from '../../common/chapters';
import type { NodeEntry, TreeNode } from '../../common/records/node';
import type { ShelfEntry } from '../../common/records/shelf';
import { filesIn } from '../../common/tree';
import { roughSize } from './sizes';

export const KIND_LABEL: Readonly<Record<ShelfEntry['kind'], string>> = {
  'local-file': '本机文件',
  'workspace-file': '空间文件',
  'workspace-dir': '空间目录',
};

/** Books of this computer are there for every workspace, those of a workspace only for itself. */
export const isOnShelfOf = (entry: ShelfEntry, workspaceId: string | null): boolean =>
  entry.kind === 'local-file' || entry.workspaceId === workspaceId;

export const fmtSize = (size: number | null | undefined): string => (size ? roughSize(size) : '');

/** A file or folder of a workspace that becomes a reference book. */
export interface WorkspaceBookChoice {
  readonly kind: 'workspace-file' | 'workspace-dir';
  readonly path: string;
  readonly title: string;
  readonly nodeId?: string;
  readonly size?: number;
}

export function workspaceBookChoice(entry: NodeEntry): WorkspaceBookChoice | null {
  const { id, name, path, size } = entry;
  if (entry.type === 'dir') return { kind: 'workspace-dir', path, title: name };
  if (!MANUSCRIPT_EXT.test(name)) return null;
  const title = name.replace(MANUSCRIPT_EXT, '');
  return { kind: 'workspace-file', path, title, nodeId: id, ...(size === null ? {} : { size }) };
}

const byName = new Intl.Collator('zh-Hans-CN', { numeric: true });

export const comparePaths = (a: string, b: string): number => byName.compare(a, b);

/** A folder's listing: folders first, and the second chapter before the tenth. */
export const workspaceBookRows = (entries: readonly NodeEntry[]): NodeEntry[] =>
  entries.toSorted(
    (a, b) => Number(b.type === 'dir') - Number(a.type === 'dir') || byName.compare(a.name, b.name),
  );

/** The text files of a book, each folder's content right after it. */
export const textFilesOf = (tree: readonly TreeNode[]): TreeNode[] =>
  filesIn(tree).filter(({ path }) => MANUSCRIPT_EXT.test(path));
