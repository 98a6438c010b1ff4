import { randomBytes, randomUUID } from 'node:crypto';
import type { FastifyRequest } from 'fastify';
import { inPowerShellQuotes, inShellQuotes } from '../../common/quoting';
import type {
  AgentRunner,
  AgentToken,
  CreatedAgentToken,
  PromptTemplate,
  SelfTestReply,
} from '../../common/records/task';
import { bearerOf, type Caller, digest } from './accounts';
import { briefOf } from './annotations';
import type { Api, Call } from './api';
import type { Context } from './context';
import type { Row, Table } from './database';
import { abortOf } from './files';
import { fail, invalid, notFound } from './refusals';
import type { TaskRow } from './tasks';
import { count, type Fields, flag, text, texts } from './values';

interface TokenRow extends Row {
  readonly accountId: string;
  readonly name: string;
  readonly prefix: string;
  readonly hash: string;
  readonly scopes: readonly string[];
  /** empty: every workspace of the account */
  readonly workspaceIds: readonly string[];
  readonly createdAt: string;
  readonly lastUsedAt: string | null;
}

interface RunnerRow extends Row {
  readonly accountId: string;
  readonly name: string;
  readonly version: string;
  readonly workspaceIds: readonly string[];
  readonly lastSeenAt: string;
  readonly revoked: boolean;
}

interface PromptRow extends Row {
  readonly accountId: string;
  readonly code: string;
  readonly name: string;
  readonly description: string;
  readonly content: string;
  readonly scope: string;
}

const TOKEN_MARK = 'nba_';
/** stands before a token's id where other callers have the id of their device */
const TOKEN_DEVICE = 'token:';
const WAIT_MAX = 30;
const CONTEXT_LINES = 20;

/** Agents outside the application: their tokens, runners and prompts, and the interface through which they work. */
export class Agents {
  private readonly tokens: Table<TokenRow>;
  private readonly runners: Table<RunnerRow>;
  private readonly prompts: Table<PromptRow>;

  constructor(private readonly ctx: Context) {
    this.tokens = ctx.db.table('agent-tokens');
    this.runners = ctx.db.table('agent-runners');
    this.prompts = ctx.db.table('agent-prompts');
  }

  /** The caller of the outside interface: a signed-in device, or an agent with a token of its own. */
  identify(request: FastifyRequest): Caller {
    const bearer = bearerOf(request.headers);
    if (!bearer.startsWith(TOKEN_MARK)) return this.ctx.accounts.identify(request.headers);
    const hash = digest(bearer);
    const token =
      this.tokens.find((one) => one.hash === hash) ?? fail(401, 'UNAUTHORIZED', 'AppKey 无效或已撤销');
    this.tokens.put({ ...token, lastUsedAt: this.ctx.iso() });
    return { accountId: token.accountId, deviceId: TOKEN_DEVICE + token.id, sessionId: '' };
  }

  routes(api: Api): void {
    this.manage(api);
    this.managePrompts(api);

    api.get('/api/v1/agent-setup/snippet', ({ query, request }) => {
      const address = `http://${request.headers.host}`;
      const windows = query.platform === 'windows';
      const lines = [
        ['NIMBRA_API_BASE', address],
        ['NIMBRA_WORKSPACE_ID', text(query.workspaceId)],
        ['NIMBRA_LOCAL_ROOT', text(query.localRoot)],
        ['NIMBRA_RUNNER_NAME', text(query.runner) || 'nimbra-runner'],
      ].map(([name, value]) =>
        windows ? `$env:${name} = ${inPowerShellQuotes(value!)}` : `export ${name}=${inShellQuotes(value!)}`,
      );
      return { content: ['# 先填好 NIMBRA_TOKEN，再运行 .nimbra 里的脚本', ...lines].join('\n') };
    });
    api.post('/api/v1/agent-setup/selftest', ({ caller, query }): SelfTestReply => {
      const queued = this.ctx.tasks.due(caller.accountId).length;
      return {
        steps: [
          { name: '登录有效', pass: true },
          { name: '服务可以访问', pass: true },
          {
            name: `领取任务（${text(query.runner) || 'selftest'}）`,
            pass: true,
            message: `待领任务 ${queued} 个`,
          },
        ],
      };
    });

    const outside = api.as((request) => this.identify(request));
    outside.post('/api/agent/v1/runners/register', (call) => this.register(call));
    outside.get('/api/agent/v1/tasks/next', (call) => this.next(call));
    outside.post('/api/agent/v1/tasks/:id/complete', ({ caller, params, body }) => {
      const task = this.ctx.tasks.complete(this.ctx.tasks.held(caller, params.id!), body);
      return { taskId: task.id, status: task.status };
    });
    outside.post('/api/agent/v1/tasks/:id/fail', ({ caller, params, body }) => {
      const task = this.ctx.tasks.failed(
        this.ctx.tasks.held(caller, params.id!),
        text(body.errorCode) || 'AGENT_FAILED',
        text(body.errorMessage) || '执行失败',
        flag(body.retryable),
      );
      return { taskId: task.id, status: task.status };
    });
    outside.post('/api/agent/v1/tasks/:id/release', ({ caller, params }) => {
      const task = this.ctx.tasks.release(this.ctx.tasks.held(caller, params.id!));
      return { taskId: task.id, status: task.status };
    });
    outside.post('/api/agent/v1/files/patch', ({ caller, body }) => {
      const node = this.ctx.catalogue.own(caller.accountId, text(body.nodeId));
      if (!this.covers(caller, node.workspaceId))
        fail(403, 'WORKSPACE_NOT_ALLOWED', 'AppKey 不能用于这个空间');
      return this.ctx.proposals.patch(caller, node, body);
    });
  }

  private manage(api: Api): void {
    const own = <T extends { readonly accountId: string }>(accountId: string, row: T | undefined): T =>
      row?.accountId === accountId ? row : notFound('记录');

    api.get('/api/v1/agent-tokens', ({ accountId }) =>
      this.tokens.filter((one) => one.accountId === accountId).map(tokenDto),
    );
    api.post('/api/v1/agent-tokens', ({ accountId, body }): CreatedAgentToken => {
      const name = text(body.name).trim() || invalid('请填写名称');
      const workspaceIds = texts(body.workspaceIds);
      for (const id of workspaceIds) this.ctx.workspaces.own(accountId, id);
      const token = TOKEN_MARK + randomBytes(24).toString('hex');
      const row = this.tokens.put({
        id: randomUUID(),
        accountId,
        name,
        prefix: token.slice(0, 12),
        hash: digest(token),
        scopes: texts(body.scopes),
        workspaceIds,
        createdAt: this.ctx.iso(),
        lastUsedAt: null,
      });
      return { ...tokenDto(row), token };
    });
    api.delete('/api/v1/agent-tokens/:id', ({ accountId, params }) => {
      this.tokens.delete(own(accountId, this.tokens.get(params.id!)).id);
      return { ok: true };
    });
    api.get('/api/v1/agent-runners', ({ accountId }): AgentRunner[] =>
      this.runners
        .filter((one) => one.accountId === accountId && !one.revoked)
        .map(({ id, name, lastSeenAt }) => ({ id, name, lastSeenAt })),
    );
    api.delete('/api/v1/agent-runners/:id', ({ accountId, params }) => {
      this.runners.put({ ...own(accountId, this.runners.get(params.id!)), revoked: true });
      this.ctx.hub.toAccount(accountId, 'agent.runner', { runnerId: params.id, revoked: true });
      return { ok: true };
    });
  }

  private managePrompts(api: Api): void {
    const own = (accountId: string, id: string): PromptRow => {
      const row = this.prompts.get(id);
      return row?.accountId === accountId ? row : notFound('提示词模板');
    };
    const write = (accountId: string, body: Fields, before?: PromptRow): PromptTemplate => {
      const pick = (name: 'code' | 'name' | 'description' | 'content' | 'scope') =>
        typeof body[name] === 'string' ? text(body[name]).trim() : (before?.[name] ?? '');
      const [code, content] = [pick('code'), pick('content')];
      if (!code || !content) invalid('编码与提示词正文不能为空');
      const taken = this.prompts.find((one) => one.accountId === accountId && one.code === code);
      if (taken && taken.id !== before?.id) fail(409, 'PROMPT_CODE_TAKEN', `编码「${code}」已被使用`);
      return promptDto(
        this.prompts.put({
          id: before?.id ?? randomUUID(),
          accountId,
          code,
          name: pick('name') || code,
          description: pick('description'),
          content,
          scope: pick('scope') || 'general',
        }),
      );
    };

    api.get('/api/v1/agent-prompts', ({ accountId }) =>
      this.prompts.filter((one) => one.accountId === accountId).map(promptDto),
    );
    api.post('/api/v1/agent-prompts', ({ accountId, body }) => write(accountId, body));
    api.patch('/api/v1/agent-prompts/:id', ({ accountId, params, body }) =>
      write(accountId, body, own(accountId, params.id!)),
    );
    api.post('/api/v1/agent-prompts/:id/clone', ({ accountId, params, body }) => {
      const source = own(accountId, params.id!);
      const code = text(body.code) || `${source.code}-copy`;
      return write(accountId, { ...source, code, name: text(body.name) || `${source.name} 副本` });
    });
    api.delete('/api/v1/agent-prompts/:id', ({ accountId, params }) => {
      this.prompts.delete(own(accountId, params.id!).id);
      return { ok: true };
    });
  }

  private register({ accountId, body, headers }: Call) {
    const name = text(body.runnerName) || text(headers['x-runner-name']) || invalid('缺少 runner 名称');
    const known = this.runners.find((one) => one.accountId === accountId && one.name === name);
    if (known?.revoked) fail(403, 'RUNNER_REVOKED', '这个 runner 已被停用');
    const row = this.runners.put({
      id: known?.id ?? randomUUID(),
      accountId,
      name,
      version: text(body.runnerVersion),
      workspaceIds: texts(body.workspaceIds),
      lastSeenAt: this.ctx.iso(),
      revoked: false,
    });
    this.ctx.hub.toAccount(accountId, 'agent.runner', { runnerId: row.id });
    return { runnerId: row.id, name };
  }

  /** Hands out the next tasks; waits for one when the caller asks for that. */
  private async next(call: Call) {
    const { caller, query, headers } = call;
    const max = Math.max(1, count(query.max, 1, 10));
    const until = this.ctx.now() + count(query.wait, 0, WAIT_MAX) * 1000;
    const runnerName = text(headers['x-runner-name']);
    const outside = caller.deviceId.startsWith(TOKEN_DEVICE);
    const revoked = this.runners.find(
      (one) => one.accountId === caller.accountId && one.name === runnerName,
    )?.revoked;
    if (revoked) fail(403, 'RUNNER_REVOKED', '这个 runner 已被停用');
    // Who works on a task has to be named, so that the author can see and stop it
    if (outside && !runnerName) return { tasks: [] };

    const signal = abortOf(call);
    for (;;) {
      const open = this.ctx.tasks.due(caller.accountId).filter((task) => this.mayTake(caller, task));
      const left = until - this.ctx.now();
      if (signal.aborted) return { tasks: [] };
      if (open.length > 0 || left <= 0) {
        const taken = this.take(open.slice(0, max), {
          deviceId: caller.deviceId,
          runnerName: runnerName || 'bridge',
        });
        return { tasks: await Promise.all(taken.map((task) => this.handOut(task))) };
      }
      await this.ctx.tasks.nextQueued(left, signal);
    }
  }

  /** Claims what it can: a limit that is met on the way does not take back what was claimed before. */
  private take(open: readonly TaskRow[], holder: NonNullable<TaskRow['holder']>): TaskRow[] {
    const taken: TaskRow[] = [];
    for (const task of open) {
      try {
        taken.push(this.ctx.tasks.claim(task, holder));
      } catch (error) {
        if (taken.length === 0) throw error;
        break;
      }
    }
    return taken;
  }

  /** Whether the caller's token, when it has one, covers the workspace. */
  private covers(caller: Caller, workspaceId: string): boolean {
    const token = this.tokens.get(caller.deviceId.slice(TOKEN_DEVICE.length));
    return !token?.workspaceIds.length || token.workspaceIds.includes(workspaceId);
  }

  /** Tasks for the desktop's own assistant go to an outside agent only while that assistant cannot take them. */
  private mayTake(caller: Caller, task: TaskRow): boolean {
    if (!this.covers(caller, task.workspaceId)) return false;
    if (task.executor === 'client') return true;
    const workspace = this.ctx.workspaces.table.get(task.workspaceId)!;
    const host = workspace.host && this.ctx.accounts.devices.get(workspace.host.deviceId);
    return !(host && this.ctx.workspaces.hostOnline(workspace) && host.capability?.ready === true);
  }

  private async handOut(task: TaskRow) {
    const node = this.ctx.catalogue.nodes.get(task.nodeId)!;
    const row = this.ctx.annotations.table.get(task.annotationId)!;
    const lines = await this.linesAround(task, row.startLine, row.endLine);
    const template = this.prompts.get(this.ctx.files.workspaceOf(node).agentDefaultPromptId ?? '');
    const where = row.startLine > 0 ? `第 ${row.startLine}-${row.endLine} 行` : '整个文件';
    const rendered = [
      `请按批注修改文件「${node.path}」（${where}），只改批注要求的地方，保留其余内容。`,
      `批注：${row.body}`,
      ...(row.quote ? [`批注所在的原文：\n${row.quote}`] : []),
      // A workspace may name a template of another account, whose words are not for this one.
      ...(template?.accountId === task.accountId ? [`补充要求：${template.content}`] : []),
    ].join('\n\n');
    const callback = (end: string) => `/api/agent/v1/tasks/${task.id}/${end}`;
    return {
      id: task.id,
      shortId: task.shortId,
      workspaceId: task.workspaceId,
      leaseExpiresAt: this.ctx.iso(task.leaseUntil),
      file: {
        nodeId: node.id,
        path: node.path,
        revNo: node.revNo,
        sha256: node.sha256,
        lineCount: node.lineCount,
        currentRevisionId: node.revisionId,
      },
      annotation: briefOf(row),
      prompt: { rendered },
      context: lines,
      callbacks: { complete: callback('complete'), fail: callback('fail'), release: callback('release') },
    };
  }

  /** The text around the annotation; a host that cannot be reached leaves it out. */
  private async linesAround(task: TaskRow, startLine: number, endLine: number) {
    const none = { beforeLines: [], targetLines: [], afterLines: [], fileOutline: [] };
    if (startLine <= 0) return none;
    const node = this.ctx.catalogue.nodes.get(task.nodeId)!;
    try {
      const from = Math.max(1, startLine - CONTEXT_LINES);
      const { lines } = await this.ctx.files.textPage(node, from, endLine + CONTEXT_LINES);
      const between = (low: number, high: number) =>
        lines.filter(({ n }) => n >= low && n <= high).map((line) => line.text);
      return {
        beforeLines: between(from, startLine - 1),
        targetLines: between(startLine, endLine),
        afterLines: between(endLine + 1, endLine + CONTEXT_LINES),
        fileOutline: lines.filter((line) => line.text.startsWith('#')).map((line) => line.text),
      };
    } catch {
      return none;
    }
  }
}

function tokenDto({ id, name, prefix, scopes, createdAt, lastUsedAt }: TokenRow): AgentToken {
  return { id, name, tokenPrefix: prefix, scopes, createdAt, lastUsedAt };
}

function promptDto({ accountId: _account, ...row }: PromptRow): PromptTemplate {
  return { ...row, isBuiltin: false };
}
