import { CodedError, codeOf } from '../../common/errors';
import type { FileText, TreeNode } from '../../common/records/node';
import { isSameText } from '../../common/same-text';
import { toLf } from '../../common/text';
import { BACKGROUND, type Invoke, invoke as request } from '../state/request';

const MAX_DEPTH = 10;

type Tree = readonly TreeNode[];
type TreeOf = (workspaceId: string, depth: number) => Promise<Tree>;

const fetchTree =
  (invoke: Invoke): TreeOf =>
  (workspaceId, depth) =>
    invoke('node:tree', { workspaceId, depth }, BACKGROUND);

/** A file's text with the hash that a change made to it is saved with. */
export type StoredText = Pick<FileText, 'text' | 'sha256'>;

/** A book's file wherever the book is hosted; null only when there is no such file. */
export async function readStoredText(
  invoke: Invoke,
  workspaceId: string,
  path: string,
  treeOf?: TreeOf,
): Promise<StoredText | null> {
  try {
    return await invoke('file:read', { workspaceId, path }, BACKGROUND);
  } catch (error) {
    const code = codeOf(error);
    if (code === 'NOT_FOUND' || code === 'ENOENT') return null;
    const fallback =
      code === 'FILE_NOT_AVAILABLE' ? readUnhostedFile(invoke, workspaceId, path, treeOf) : null;
    const file = await fallback?.catch(() => undefined);
    if (file !== undefined) return file;
    throw new CodedError('READ_FAILED', `读取「${path}」失败，请检查文件或连接后重试`);
  }
}

/** The text alone, for whoever only reads it. */
export const readWritingFile = async (...file: Parameters<typeof readStoredText>): Promise<string | null> =>
  (await readStoredText(...file))?.text ?? null;
/** The same with plain line breaks; the core keeps a file's own when it is saved. */
export async function readChapterFile(
  invoke: Invoke,
  workspaceId: string,
  path: string,
): Promise<string | null> {
  const text = await readWritingFile(invoke, workspaceId, path);
  return text && toLf(text);
}

/** Whether a file holds a text: it keeps its own last line break when one without it is saved. */
export const isSameFile = (one: string | null, other: string | null): boolean =>
  one === null || other === null ? one === other : isSameText(one, other);

/** Reads through the service's catalogue what this computer does not host. */
async function readUnhostedFile(
  invoke: Invoke,
  workspaceId: string,
  path: string,
  treeOf = fetchTree(invoke),
): Promise<StoredText | null> {
  const place = await invoke('file:abs-path', { workspaceId, path }, BACKGROUND);
  if (place.bound) {
    if (!place.exists) return null;
    throw new CodedError('FILE_NOT_AVAILABLE', '本机文件暂不可读');
  }
  const depth = Math.min(path.split('/').length, MAX_DEPTH);
  const node = fileAt(await treeOf(workspaceId, depth), path);
  if (!node) return null;
  return invoke('file:read', { workspaceId, path, nodeId: node.id }, BACKGROUND);
}

/** Reads several files for one piece of work: the catalogue is asked at most once for each book. */
export function createWritingFileReader(
  invoke: Invoke,
): (workspaceId: string, path: string) => Promise<string | null> {
  const trees = new Map<string, Promise<Tree>>();
  const treeOf: TreeOf = (workspaceId) => {
    const tree = trees.get(workspaceId) ?? fetchTree(invoke)(workspaceId, MAX_DEPTH);
    trees.set(workspaceId, tree);
    return tree;
  };
  return (workspaceId, path) => readWritingFile(invoke, workspaceId, path, treeOf);
}

function fileAt(tree: Tree, path: string): TreeNode | null {
  const left = [...tree];
  for (let node = left.pop(); node; node = left.pop()) {
    if (node.type === 'file' && node.path === path) return node;
    left.push(...(node.children ?? []));
  }
  return null;
}

/** Reads an optional file: a failure counts as no file, unless `strict` lets it through. */
export async function probeFile(
  workspaceId: string,
  path: string,
  strict = false,
  readFile = (id: string, at: string) => readWritingFile(request, id, at),
): Promise<string | null> {
  try {
    return await readFile(workspaceId, path);
  } catch (error) {
    if (strict) throw error;
    return null;
  }
}
