import { CodedError } from '../../common/errors';
import { nameOf, normalizePath, parentOf } from '../../common/paths';
import type { NodeDto, TreeNode } from '../../common/records/node';
import type { IndexResult, ManifestReply } from '../../common/records/sync';
import { extOfPath } from '../../common/text';
import type { Api } from './api';
import { type FileFacts, isUnder, type Node } from './catalogue';
import type { Context } from './context';
import { fail, invalid } from './refusals';
import { count, type Fields, fields, list, numberOr, text } from './values';
import type { Workspace } from './workspaces';

const byName = new Intl.Collator('zh-CN', { numeric: true });
const REVIEW_STATES = ['draft', 'in_review', 'changes_requested', 'approved', 'archived'];

export function pathOf(value: unknown): string {
  const check = normalizePath(text(value));
  return check.ok ? check.value : invalid(`路径不合法：${check.reason}`);
}

/** Folders first, then by name, so that chapter 10 follows chapter 9. */
function inOrder(nodes: Node[]): Node[] {
  return nodes.sort((one, other) => {
    if (one.type !== other.type) return one.type === 'dir' ? -1 : 1;
    return byName.compare(nameOf(one.path), nameOf(other.path));
  });
}

export class Nodes {
  constructor(private readonly ctx: Context) {}

  dto(node: Node, open?: ReadonlyMap<string, number>): NodeDto {
    const parent = parentOf(node.path);
    const counts = open ?? this.ctx.annotations.openCounts(node.workspaceId);
    return {
      id: node.id,
      workspaceId: node.workspaceId,
      parentId: parent ? (this.ctx.catalogue.at(node.workspaceId, parent)?.id ?? null) : null,
      type: node.type,
      path: node.path,
      name: nameOf(node.path),
      ext: node.type === 'file' ? extOfPath(node.path) : '',
      size: node.size,
      sha256: node.sha256 || null,
      currentRevisionId: node.revisionId,
      reviewStatus: node.reviewStatus as NodeDto['reviewStatus'],
      reviewable: node.reviewable,
      openAnnotationCount: counts.get(node.id) ?? 0,
      updatedAt: node.updatedAt,
    };
  }

  changed(workspaceId: string): void {
    const workspace = this.ctx.workspaces.table.get(workspaceId);
    if (workspace)
      this.ctx.hub.toWorkspace(workspace.accountId, workspaceId, 'sync.changed', { workspaceId });
  }

  routes(api: Api): void {
    const { catalogue, workspaces } = this.ctx;

    api.get('/api/v1/sync/nodes', ({ accountId, query }) => {
      const workspace = workspaces.own(accountId, text(query.workspaceId));
      const open = this.ctx.annotations.openCounts(workspace.id);
      const all = catalogue.list(workspace.id);
      if (query.limit) return all.slice(0, count(query.limit, 5000)).map((node) => this.dto(node, open));
      const folder = query.path ? pathOf(query.path) : '';
      const wanted = text(query.search).toLowerCase();
      return inOrder(
        all.filter(
          (node) => parentOf(node.path) === folder && nameOf(node.path).toLowerCase().includes(wanted),
        ),
      ).map((node) => this.dto(node, open));
    });

    api.get('/api/v1/sync/nodes/tree', ({ accountId, query }) => {
      const workspace = workspaces.own(accountId, text(query.workspaceId));
      return this.tree(workspace.id, count(query.depth, 3, 32) || 3);
    });

    api.get('/api/v1/sync/nodes/:id', ({ accountId, params }) =>
      this.dto(catalogue.own(accountId, params.id!)),
    );

    api.get('/api/v1/sync/nodes/:id/revisions', ({ accountId, params }) =>
      catalogue.revisionsOf(catalogue.own(accountId, params.id!).id).map((one) => ({
        id: one.id,
        revNo: one.revNo,
        authorKind: one.authorKind,
        createdAt: one.createdAt,
        size: one.size,
        commitMessage: one.commitMessage,
      })),
    );

    api.patch('/api/v1/sync/nodes/:id/review', ({ accountId, params, body }) => {
      const node = catalogue.own(accountId, params.id!);
      const status = body.reviewStatus ?? node.reviewStatus;
      if (!REVIEW_STATES.includes(text(status))) invalid('审阅状态不正确');
      const reviewable = typeof body.reviewable === 'boolean' ? body.reviewable : node.reviewable;
      const next = catalogue.put({
        ...node,
        reviewStatus: text(status),
        reviewable,
        updatedAt: this.ctx.iso(),
      });
      this.changed(node.workspaceId);
      return this.dto(next);
    });

    api.patch('/api/v1/sync/nodes/:id/agent-config', ({ accountId, params, body }) => {
      const node = catalogue.own(accountId, params.id!);
      return this.dto(catalogue.put({ ...node, agentConfig: { ...node.agentConfig, ...body } }));
    });

    api.post('/api/v1/sync/manifest', ({ accountId, body }): ManifestReply => {
      const workspace = workspaces.own(accountId, text(body.workspaceId));
      const items = list(body.items).map(fields);
      const sent = new Set(items.map((item) => item.path));
      const known = (item: Fields) => catalogue.at(workspace.id, text(item.path));
      const pathsOf = (found: Fields[]) => found.map((item) => ({ path: text(item.path) }));
      return {
        onlyLocal: pathsOf(items.filter((item) => !known(item))),
        diff: pathsOf(
          items.filter((item) => {
            const node = known(item);
            return node && (node.type !== 'file' || node.sha256 !== item.sha256 || node.size !== item.size);
          }),
        ),
        onlyServer: catalogue
          .list(workspace.id)
          .filter((node) => !sent.has(node.path))
          .map(({ path, type }) => ({ path, type })),
      };
    });

    api.post('/api/v1/private/workspaces/:id/index', ({ accountId, caller, params, body }) => {
      const workspace = workspaces.own(accountId, params.id!);
      workspaces.checkHost(workspace, caller.deviceId, body.bindingEpoch);
      const items = list(body.items).map((item) => this.report(workspace, fields(item)));
      if (items.some((item) => !item.error)) this.changed(workspace.id);
      return { items };
    });

    api.post('/api/v1/private/workspaces/:id/relocations', ({ accountId, caller, params, body }) => {
      const workspace = workspaces.own(accountId, params.id!);
      workspaces.checkHost(workspace, caller.deviceId, body.bindingEpoch);
      const node = catalogue.own(accountId, text(body.nodeId));
      // A newer revision asks for places of its own
      if (node.revisionId !== body.revisionId) return { applied: 0 };
      return { applied: this.ctx.annotations.relocated(node, list(body.results).map(fields)) };
    });
  }

  tree(workspaceId: string, depth: number): TreeNode[] {
    const open = this.ctx.annotations.openCounts(workspaceId);
    const children = new Map<string, Node[]>();
    for (const node of this.ctx.catalogue.list(workspaceId)) {
      const parent = parentOf(node.path);
      const siblings = children.get(parent);
      if (siblings) siblings.push(node);
      else children.set(parent, [node]);
    }
    const grow = (folder: string, left: number): TreeNode[] =>
      inOrder(children.get(folder) ?? []).map((node) => ({
        ...(this.dto(node, open) as TreeNode),
        ...(node.type === 'dir' && left > 1 ? { children: grow(node.path, left - 1) } : {}),
      }));
    return grow('', depth);
  }

  /** One item of a host's report. The host's folder is the truth: what stands in its way in the catalogue goes. */
  private report(workspace: Workspace, item: Fields): IndexResult {
    const { catalogue, annotations } = this.ctx;
    try {
      const path = pathOf(item.path);
      switch (item.op) {
        case 'delete':
          return { changed: catalogue.remove(workspace.id, path) > 0 };
        case 'move': {
          const to = pathOf(item.newPath);
          const source =
            catalogue.at(workspace.id, path) ?? fail(404, 'NOT_FOUND', `服务端没有这个路径：${path}`);
          if (!isUnder(path, to) && !isUnder(to, path)) catalogue.remove(workspace.id, to);
          catalogue.move(workspace.id, path, to);
          return { nodeId: source.id, revisionId: source.revisionId, revNo: source.revNo, changed: true };
        }
        case 'upsert': {
          if (item.type === 'dir')
            return { nodeId: catalogue.putFolder(workspace.id, path).id, changed: true };
          const { node, changed } = catalogue.putFile(workspace.id, path, factsOf(item), {
            kind: item.authorKind === 'agent' ? 'agent' : 'human',
            message: text(item.commitMessage) || null,
          });
          const { id: nodeId, revisionId, revNo } = node;
          return {
            nodeId,
            revisionId,
            revNo,
            changed,
            relocate: changed ? annotations.toRelocate(node) : [],
          };
        }
        default:
          return { error: 'INVALID_OP', message: `不支持的操作：${text(item.op)}` };
      }
    } catch (error) {
      if (error instanceof CodedError) return { error: error.code, message: error.message };
      throw error;
    }
  }
}

function factsOf(item: Fields): FileFacts {
  const sha256 = text(item.rawSha256);
  if (!/^[0-9a-f]{64}$/.test(sha256)) invalid('缺少文件的 SHA-256');
  return {
    size: numberOr(item.size, 0),
    sha256,
    encoding: text(item.encoding) || null,
    hasBom: item.hasBom === true,
    lineEnding: text(item.lineEnding) || null,
    lineCount: numberOr(item.lineCount, null),
  };
}
