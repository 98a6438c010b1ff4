import { createHash, randomUUID } from 'node:crypto';
import { CodedError } from '../../common/errors';
import type { Context } from './context';
import type { Connection } from './hub';
import { fail } from './refusals';
import { text } from './values';
import type { Workspace } from './workspaces';

export interface Question {
  readonly verb: string;
  readonly path?: string;
  readonly args?: Readonly<Record<string, unknown>>;
  readonly payload?: Buffer;
  /** the same id twice is the same request: the host answers a repeated save from its journal */
  readonly id?: string;
  readonly timeoutMs?: number;
  /** aborts when the asking device hangs up */
  readonly signal?: AbortSignal;
}

export interface Answer {
  readonly result: Readonly<Record<string, unknown>>;
  readonly content: Buffer;
}

interface Lease {
  readonly id: string;
  readonly connection: Connection;
  until: number;
}

interface Request {
  readonly id: string;
  readonly workspace: Workspace;
  readonly epoch: number;
  readonly question: Question;
  readonly deadline: number;
  readonly answer: Promise<Answer>;
  settle(outcome: Answer | CodedError): void;
  lease: Lease | null;
  content: { total: number; sha256: string; chunks: number; parts: Buffer[] } | null;
}

const CHUNK = 65_536;
const LEASE_MS = 30_000;
const DEFAULT_MS = 30_000;
const PROTOCOL_VERSION = 1;

const STATUS: Readonly<Record<string, number>> = {
  NOT_FOUND: 404,
  PROPOSAL_NOT_FOUND: 404,
  FILE_TOO_LARGE: 413,
  INVALID_ARGUMENT: 400,
  PATH_INVALID: 400,
  PATH_OUTSIDE_ROOT: 403,
  IO_ERROR: 502,
};

/** Carries the file operations of other devices to the computer that hosts the workspace, and its answers back. */
export class Relay {
  private readonly requests = new Map<string, Request>();

  constructor(private readonly ctx: Context) {
    const { hub } = ctx;
    hub.on('RegisterHost', (connection, [workspaceId, epoch, version]) => {
      const workspace = ctx.workspaces.own(connection.accountId, text(workspaceId));
      ctx.workspaces.checkHost(workspace, connection.deviceId, epoch);
      if (version !== PROTOCOL_VERSION) fail(409, 'PROTOCOL_MISMATCH', '请升级电脑端');
      connection.hosting.add(workspace.id);
      this.tellHostState(workspace);
    });
    hub.on('GetPendingRequests', (connection, [max]) =>
      [...this.requests.values()]
        .filter((one) => this.isFor(connection, one) && !this.isLeased(one))
        .slice(0, Number(max) || 50)
        .map((one) => ({ requestId: one.id })),
    );
    hub.on('ClaimRequest', (connection, [requestId]) => this.claim(connection, text(requestId)));
    hub.on('FetchChunk', (connection, [requestId, lease, index]) => {
      const { question } = this.leased(connection, requestId, lease);
      const at = Number(index) * CHUNK;
      return (question.payload ?? Buffer.alloc(0)).subarray(at, at + CHUNK).toString('base64');
    });
    hub.on('BeginResponse', (connection, [requestId, lease, total, sha256, chunks]) => {
      const request = this.leased(connection, requestId, lease);
      request.content = { total: Number(total), sha256: text(sha256), chunks: Number(chunks), parts: [] };
    });
    hub.on('SendChunk', (connection, [requestId, lease, index, base64]) => {
      const { content } = this.leased(connection, requestId, lease);
      if (!content || index !== content.parts.length) return fail(409, 'CHUNK_ORDER', '内容分片的顺序不对');
      content.parts.push(Buffer.from(text(base64), 'base64'));
    });
    hub.on('FinishResponse', (connection, [requestId, lease, result]) => {
      const request = this.leased(connection, requestId, lease);
      const content = Buffer.concat(request.content?.parts ?? []);
      if (request.content && !isWhole(request.content, content)) {
        const broken = new CodedError('IO_ERROR', '托管电脑传来的内容不完整，请重试', 502);
        request.settle(broken);
        throw broken;
      }
      request.settle({ result: typeof result === 'string' ? JSON.parse(result) : {}, content });
    });
    hub.on('AbortRequest', (connection, [requestId, lease, code, message]) => {
      const name = text(code) || 'IO_ERROR';
      const refusal = new CodedError(name, text(message) || '托管电脑没有完成请求', STATUS[name] ?? 409);
      this.leased(connection, requestId, lease).settle(refusal);
    });
  }

  /** Asks the hosting computer; fails with its refusal, or when it is offline or does not answer in time. */
  async ask(workspace: Workspace, question: Question): Promise<Answer> {
    const { host } = workspace;
    if (!host) return fail(409, 'HOST_NOT_BOUND', '这个空间还没有电脑托管');
    const id = question.id || randomUUID();
    const running = this.requests.get(id);
    if (running) {
      if (running.workspace.accountId !== workspace.accountId)
        fail(409, 'INVALID_ARGUMENT', '请求编号已被使用');
      return running.answer;
    }
    if (!this.ctx.workspaces.hostOnline(workspace)) {
      fail(503, 'HOST_OFFLINE', '托管电脑离线：文件只保存在那台电脑上，等它联网后再试');
    }
    const request = this.open(id, workspace, host.epoch, question);
    this.ctx.hub.toDevice(host.deviceId, 'private.request.assigned', {
      requestId: id,
      workspaceId: workspace.id,
    });
    const answer = await request.answer;
    this.ctx.traffic.add(workspace.accountId, answer.content.length + (question.payload?.length ?? 0));
    return answer;
  }

  /** The host's connection is gone: what it had claimed waits for its next one. */
  hostLeft(connection: Connection): void {
    for (const one of this.requests.values()) {
      if (one.lease?.connection === connection) {
        one.lease = null;
        one.content = null;
      }
    }
    for (const workspaceId of connection.hosting) {
      const workspace = this.ctx.workspaces.table.get(workspaceId);
      if (workspace) this.tellHostState(workspace);
    }
  }

  hostReplaced(workspaceId: string): void {
    for (const one of this.requests.values()) {
      if (one.workspace.id === workspaceId) {
        one.settle(new CodedError('HOST_REPLACED', '空间刚换了托管电脑，请重试', 409));
      }
    }
  }

  close(): void {
    for (const one of this.requests.values()) one.settle(new CodedError('HOST_OFFLINE', '服务正在关闭', 503));
  }

  private open(id: string, workspace: Workspace, epoch: number, question: Question): Request {
    const timeoutMs = question.timeoutMs ?? DEFAULT_MS;
    let resolve: (answer: Answer) => void = () => {};
    let reject: (error: CodedError) => void = () => {};
    const answer = new Promise<Answer>((yes, no) => {
      resolve = yes;
      reject = no;
    });
    const cancel = (error: CodedError) => {
      const host = workspace.host?.deviceId ?? '';
      this.ctx.hub.toDevice(host, 'private.request.cancelled', { requestId: id });
      request.settle(error);
    };
    const late = () => {
      const claimed = request.lease !== null;
      cancel(new CodedError('REQUEST_EXPIRED', '托管电脑没有及时响应，请稍后重试', 504, { claimed }));
    };
    const left = () => cancel(new CodedError('REQUEST_CANCELLED', '请求方已取消', 499));
    const timer = setTimeout(late, timeoutMs);
    question.signal?.addEventListener('abort', left, { once: true });
    const request: Request = {
      id,
      workspace,
      epoch,
      question,
      deadline: Date.now() + timeoutMs,
      answer,
      settle: (outcome) => {
        clearTimeout(timer);
        question.signal?.removeEventListener('abort', left);
        this.requests.delete(id);
        if (outcome instanceof CodedError) reject(outcome);
        else resolve(outcome);
      },
      lease: null,
      content: null,
    };
    this.requests.set(id, request);
    return request;
  }

  private claim(connection: Connection, requestId: string) {
    const request = this.requests.get(requestId);
    if (!request || !this.isFor(connection, request)) return fail(404, 'REQUEST_GONE', '请求已结束');
    if (this.isLeased(request)) return fail(409, 'REQUEST_CLAIMED', '请求已被领取');
    request.lease = { id: randomUUID(), connection, until: Date.now() + LEASE_MS };
    request.content = null;
    const { question, workspace } = request;
    const payload = question.payload ?? Buffer.alloc(0);
    return {
      workspaceId: workspace.id,
      bindingEpoch: request.epoch,
      verb: question.verb,
      path: question.path ?? '',
      argsJson: question.args ? JSON.stringify(question.args) : null,
      lease: request.lease.id,
      payloadChunks: Math.ceil(payload.length / CHUNK),
      payloadBytes: payload.length,
      payloadSha256: payload.length ? sha256Of(payload) : '',
      deadlineUtc: new Date(request.deadline).toISOString(),
    };
  }

  private leased(connection: Connection, requestId: unknown, lease: unknown): Request {
    const request = this.requests.get(text(requestId));
    if (!request?.lease || request.lease.id !== lease || request.lease.connection !== connection) {
      return fail(409, 'LEASE_LOST', '请求的租约已失效');
    }
    request.lease.until = Date.now() + LEASE_MS;
    return request;
  }

  private isFor(connection: Connection, request: Request): boolean {
    return (
      connection.hosting.has(request.workspace.id) && request.workspace.host?.deviceId === connection.deviceId
    );
  }

  private isLeased(request: Request): boolean {
    return request.lease !== null && request.lease.until > Date.now();
  }

  private tellHostState(workspace: Workspace): void {
    this.ctx.hub.toAccount(workspace.accountId, 'private.host.changed', {
      workspaceId: workspace.id,
      hostDeviceId: workspace.host?.deviceId ?? null,
      hostOnline: this.ctx.workspaces.hostOnline(workspace),
    });
  }
}

function isWhole(
  expected: { total: number; sha256: string; chunks: number; parts: Buffer[] },
  content: Buffer,
) {
  return (
    expected.parts.length === expected.chunks &&
    content.length === expected.total &&
    sha256Of(content) === expected.sha256
  );
}

export const sha256Of = (bytes: Buffer | string): string => createHash('sha256').update(bytes).digest('hex');
