import { randomUUID } from 'node:crypto';
import { isWithin, parentOf } from '../../common/paths';
import type { Context } from './context';
import type { Row, Table } from './database';
import { fail, notFound } from './refusals';

export interface FileFacts {
  readonly size: number;
  readonly sha256: string;
  readonly encoding: string | null;
  readonly hasBom: boolean;
  readonly lineEnding: string | null;
  readonly lineCount: number | null;
}

/** A file or folder of a workspace. A deleted one stays, so that the same path gets its annotations back. */
export interface Node extends Row, FileFacts {
  readonly workspaceId: string;
  readonly type: 'file' | 'dir';
  readonly path: string;
  readonly revisionId: string | null;
  readonly revNo: number;
  readonly reviewStatus: string;
  readonly reviewable: boolean;
  readonly agentConfig: Readonly<Record<string, unknown>>;
  readonly updatedAt: string;
  readonly deleted: boolean;
}

export interface Revision extends Row, FileFacts {
  readonly nodeId: string;
  readonly revNo: number;
  readonly authorKind: 'human' | 'agent';
  readonly commitMessage: string | null;
  readonly createdAt: string;
}

export interface Author {
  readonly kind: 'human' | 'agent';
  readonly message: string | null;
}

const FOLDER: FileFacts = {
  size: 0,
  sha256: '',
  encoding: null,
  hasBom: false,
  lineEnding: null,
  lineCount: null,
};

export const isUnder = (path: string, folder: string): boolean => folder === '' || isWithin(path, folder);

/** What the service knows of every workspace's files and folders. */
export class Catalogue {
  readonly nodes: Table<Node>;
  readonly revisions: Table<Revision>;
  private readonly paths = new Map<string, Map<string, Node>>();
  /** the spelling that each path has, by its lower-case form */
  private readonly spellings = new Map<string, Map<string, string>>();

  constructor(private readonly ctx: Context) {
    this.nodes = ctx.db.table('nodes');
    this.revisions = ctx.db.table('revisions');
    for (const node of this.nodes.all()) this.index(node);
  }

  /** The living entries of a workspace, in the order of their paths. */
  list(workspaceId: string): Node[] {
    return [...(this.paths.get(workspaceId)?.values() ?? [])]
      .filter((node) => !node.deleted)
      .sort((one, other) => (one.path < other.path ? -1 : 1));
  }

  /** The path's entry and everything below it. */
  private under(workspaceId: string, path: string): Node[] {
    const node = this.at(workspaceId, path);
    if (node?.type === 'file') return [node];
    const all = [...(this.paths.get(workspaceId)?.values() ?? [])];
    return node ? all.filter((one) => !one.deleted && isUnder(one.path, path)) : [];
  }

  at(workspaceId: string, path: string): Node | undefined {
    const node = this.paths.get(workspaceId)?.get(path);
    return node?.deleted ? undefined : node;
  }

  own(accountId: string, id: string): Node {
    const node = this.nodes.get(id);
    if (!node || node.deleted) return notFound('文件');
    this.ctx.workspaces.own(accountId, node.workspaceId);
    return node;
  }

  sizeOf(workspaceId: string): { files: number; bytes: number } {
    let files = 0;
    let bytes = 0;
    for (const node of this.paths.get(workspaceId)?.values() ?? []) {
      if (node.deleted || node.type === 'dir') continue;
      files += 1;
      bytes += node.size;
    }
    return { files, bytes };
  }

  putFolder(workspaceId: string, path: string): Node {
    const known = this.at(workspaceId, path);
    if (known?.type === 'dir') return known;
    if (known) this.remove(workspaceId, path);
    this.claimPath(workspaceId, path);
    return this.store(workspaceId, path, { type: 'dir', ...FOLDER });
  }

  /** Records a file as it is now; a new digest is a new revision. */
  putFile(
    workspaceId: string,
    path: string,
    facts: FileFacts,
    author: Author,
  ): { node: Node; changed: boolean } {
    const known = this.at(workspaceId, path);
    if (known?.type === 'file' && known.sha256 === facts.sha256) {
      const same = known.lineCount === facts.lineCount && known.encoding === facts.encoding;
      return { node: same ? known : this.put({ ...known, ...facts }), changed: false };
    }
    if (known?.type === 'dir') this.remove(workspaceId, path);
    this.claimPath(workspaceId, path);
    const node = this.store(workspaceId, path, { type: 'file', ...facts });
    const revision = this.revisions.put({
      id: randomUUID(),
      nodeId: node.id,
      revNo: node.revNo + 1,
      ...facts,
      authorKind: author.kind,
      commitMessage: author.message,
      createdAt: this.ctx.iso(),
    });
    return { node: this.put({ ...node, revisionId: revision.id, revNo: revision.revNo }), changed: true };
  }

  move(workspaceId: string, from: string, to: string): Node {
    const node = this.at(workspaceId, from) ?? fail(404, 'NOT_FOUND', `服务端没有这个路径：${from}`);
    if (from === to) return node;
    if (isUnder(to, from)) fail(409, 'PATH_CONFLICT', '不能把文件夹移到它自己里面');
    const moving = this.under(workspaceId, from);
    const target = this.at(workspaceId, to);
    if (target) fail(409, 'PATH_CONFLICT', `目标已存在：${to}`);
    for (const one of moving) this.unindex(one);
    try {
      this.claimPath(workspaceId, to);
    } catch (error) {
      for (const one of moving) this.index(one);
      throw error;
    }
    const updatedAt = this.ctx.iso();
    for (const one of moving) {
      this.put({ ...one, path: to + one.path.slice(from.length), updatedAt });
    }
    return this.nodes.get(node.id)!;
  }

  /** Removes the path and everything under it; tells how many entries there were. */
  remove(workspaceId: string, path: string): number {
    const gone = this.under(workspaceId, path);
    const updatedAt = this.ctx.iso();
    for (const node of gone) {
      this.unindex(node);
      this.put({ ...node, deleted: true, updatedAt });
    }
    return gone.length;
  }

  put(node: Node): Node {
    this.nodes.put(node);
    this.index(node);
    return node;
  }

  forget(workspaceId: string): void {
    const gone = new Set(
      this.nodes.filter((node) => node.workspaceId === workspaceId).map((node) => node.id),
    );
    for (const revision of this.revisions.filter((one) => gone.has(one.nodeId)))
      this.revisions.delete(revision.id);
    for (const id of gone) this.nodes.delete(id);
    this.paths.delete(workspaceId);
    this.spellings.delete(workspaceId);
  }

  revisionsOf(nodeId: string): Revision[] {
    return this.revisions
      .filter((one) => one.nodeId === nodeId)
      .sort((one, other) => other.revNo - one.revNo);
  }

  /** Makes room for a path: its folders exist and no other spelling of it does. */
  private claimPath(workspaceId: string, path: string): void {
    const spelling = this.spellings.get(workspaceId)?.get(path.toLowerCase());
    if (spelling !== undefined && spelling !== path) {
      fail(409, 'PATH_CASE_CONFLICT', `与已有的「${spelling}」只有大小写不同`);
    }
    const parent = parentOf(path);
    if (parent) this.putFolder(workspaceId, parent);
  }

  private store(workspaceId: string, path: string, facts: FileFacts & { type: Node['type'] }): Node {
    const earlier = this.paths.get(workspaceId)?.get(path);
    const kept = earlier?.type === facts.type ? earlier : undefined;
    return this.put({
      id: kept?.id ?? randomUUID(),
      workspaceId,
      path,
      revisionId: kept?.revisionId ?? null,
      revNo: kept?.revNo ?? 0,
      reviewStatus: kept?.reviewStatus ?? 'draft',
      reviewable: kept?.reviewable ?? true,
      agentConfig: kept?.agentConfig ?? {},
      ...facts,
      updatedAt: this.ctx.iso(),
      deleted: false,
    });
  }

  private index(node: Node): void {
    const paths = mapOf(this.paths, node.workspaceId);
    const there = paths.get(node.path);
    if (node.deleted && there && !there.deleted && there.id !== node.id) return;
    paths.set(node.path, node);
    if (!node.deleted) mapOf(this.spellings, node.workspaceId).set(node.path.toLowerCase(), node.path);
  }

  private unindex(node: Node): void {
    this.paths.get(node.workspaceId)?.delete(node.path);
    this.spellings.get(node.workspaceId)?.delete(node.path.toLowerCase());
  }
}

function mapOf<V>(maps: Map<string, Map<string, V>>, key: string): Map<string, V> {
  let map = maps.get(key);
  if (!map) {
    map = new Map();
    maps.set(key, map);
  }
  return map;
}
