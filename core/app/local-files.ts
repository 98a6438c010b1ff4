import { stat } from 'node:fs/promises';
import { join, resolve, sep } from 'node:path';
import { CodedError } from '../../common/errors';
import { isHiddenEntry, isInsideFolder } from '../../common/paths';
import type {
  FileLocation,
  FileText,
  NodeEntry,
  TreeNode,
  WorkspaceSearchItem,
  WorkspaceSearchPage,
} from '../../common/records/node';
import { extOfPath } from '../../common/text';
import { filesIn } from '../../common/tree';
import { sha256Of } from '../disk/digest';
import { isThere, requireRoot } from '../disk/presence';
import { decodeText, EDITOR_MAX_BYTES } from '../disk/text-file';
import type { SearchHit } from '../host/search-local';
import type { LocalIndexRow } from '../store/rows';
import { readExisting } from '../sync/save-text';

const HIGHLIGHTS_MAX = 3;

// Hidden entries

export function pruneHiddenTree(nodes: readonly TreeNode[]): TreeNode[] {
  return nodes
    .filter((node) => !isHiddenEntry(node.name))
    .map((node) => (node.children ? { ...node, children: pruneHiddenTree(node.children) } : node));
}

// The bound folder

/** Where a path of a workspace lies below its bound folder, and whether something is there. */
export async function locate(
  root: string,
  path: string,
): Promise<Extract<FileLocation, { readonly bound: true }>> {
  const folder = resolve(root);
  const abs = resolve(join(folder, ...path.split('/')));
  const exists = isInsideFolder(folder, abs, sep) && (await isThere(abs));
  if (!exists) await requireRoot(folder);
  return { bound: true, abs, exists };
}

/** A file of the bound folder as an editor loads it, or null when there is none. */
export async function readForEditor(abs: string): Promise<FileText | null> {
  if (!(await isThere(abs))) return null;
  if ((await stat(abs)).size > EDITOR_MAX_BYTES) {
    throw new CodedError('FILE_TOO_LARGE_FOR_EDITOR', '文件超过 8MB，编辑器无法完整加载，请用本地编辑器打开');
  }
  const bytes = await readExisting(abs);
  if (!bytes) return null;
  const { text, lineEnding, encoding } = decodeText(bytes);
  return { text, lineEnding: lineEnding === 'crlf' ? 'crlf' : 'lf', encoding, sha256: sha256Of(bytes) };
}

// What windows show of it

/** An entry of the service's catalogue as it stands on a computer that has the workspace's folder. */
export function withLocalState(
  entry: NodeEntry,
  skipReason: string | undefined,
  row: LocalIndexRow | undefined,
): NodeEntry {
  if (skipReason !== undefined) return { ...entry, syncState: 'skipped', skipReason };
  return { ...entry, syncState: row?.node_id || row?.type === 'dir' ? 'synced' : 'pending' };
}

/** One item for each file that holds hits, in the order in which they were found. */
export function foundFiles(
  hits: readonly SearchHit[],
  limit: number,
  rowOf: (path: string) => LocalIndexRow | undefined,
): WorkspaceSearchItem[] {
  const lines = new Map<string, string[]>();
  for (const { path, line, text } of hits) {
    const shown = lines.get(path) ?? [];
    if (shown.length < HIGHLIGHTS_MAX) shown.push(`${line}: ${text}`);
    lines.set(path, shown);
  }
  return [...lines].slice(0, limit).map(([path, highlight]) => {
    const row = rowOf(path);
    return {
      nodeId: row?.node_id ?? '',
      path,
      ext: extOfPath(path),
      reviewStatus: 'draft',
      openAnnotationCount: 0,
      highlight,
      updatedAt: new Date(row?.mtime_ms ?? Date.now()).toISOString(),
    };
  });
}

/** The files of a tree that have the words in their names. */
export function searchNames(tree: readonly TreeNode[], words: string, limit: number): WorkspaceSearchPage {
  const wanted = words.trim().toLowerCase();
  const found = filesIn(tree).filter(({ name }) => name.toLowerCase().includes(wanted));
  const items = found.slice(0, limit).map((file) => ({
    nodeId: file.id,
    path: file.path,
    ext: extOfPath(file.path),
    reviewStatus: file.reviewStatus ?? 'draft',
    openAnnotationCount: file.openAnnotationCount ?? 0,
    highlight: [],
    updatedAt: file.updatedAt ?? '',
  }));
  return { items, nextCursor: null, hasMore: false };
}

const PREVIEW_TYPES: Readonly<Record<string, string>> = {
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  gif: 'image/gif',
  webp: 'image/webp',
  bmp: 'image/bmp',
};

export const previewType = (name: string): string =>
  PREVIEW_TYPES[name.slice(name.lastIndexOf('.') + 1).toLowerCase()] ?? 'application/octet-stream';
