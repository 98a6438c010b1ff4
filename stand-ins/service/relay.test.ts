import { afterEach, beforeEach, expect, test } from 'vitest';
import { CodedError } from '../../common/errors';
import { sha256Of } from './relay';
import { Bench, serveAsHost, type TestDevice } from './testing';

let bench: Bench;
let desk: TestDevice;
let phone: TestDevice;
let space: string;
let nodeId: string;

beforeEach(async () => {
  bench = new Bench();
  await bench.start();
  desk = await bench.signIn('a@example.com', 'desk');
  phone = await bench.signIn('a@example.com', 'phone');
  space = (await desk.call('POST', '/api/v1/workspaces', { name: '长篇' })).data.id;
});
afterEach(() => bench.remove());

async function report(content: string, path = '正文/第1章.md'): Promise<void> {
  const base = `/api/v1/private/workspaces/${space}`;
  const { data } = await desk.call('POST', `${base}/host/bind`, {});
  const item = {
    op: 'upsert',
    path,
    type: 'file',
    size: Buffer.byteLength(content),
    rawSha256: sha256Of(content),
    lineCount: content.split('\n').length,
    mtimeMs: 0,
  };
  const reply = await desk.call('POST', `${base}/index`, { bindingEpoch: data.bindingEpoch, items: [item] });
  nodeId = reply.data.items[0].nodeId;
}

test('another device reads a file through the hosting computer, in chunks and pinned to one revision', async () => {
  let content = `${'甲'.repeat(50_000)}\n${'乙'.repeat(10)}`;
  await report(content);
  await serveAsHost(desk, space, (claim, args) => {
    expect([claim.verb, claim.path]).toEqual(['readText', '正文/第1章.md']);
    const lines = content.split('\n');
    const slice = lines.slice(args.fromLine - 1, args.fromLine);
    return {
      content: Buffer.from(slice.join('\n')),
      result: {
        totalLines: lines.length,
        sliceLines: slice.length,
        sha256: sha256Of(content),
        encoding: 'utf-8',
      },
    };
  });

  const first = await phone.call('GET', `/api/v1/sync/nodes/${nodeId}/text?fromLine=1&toLine=0`);
  expect(first.data).toMatchObject({ lineCount: 2, truncated: true, fromLine: 1, toLine: 1, revNo: 1 });
  expect(first.data.lines[0].text).toHaveLength(50_000);
  const rest = `/api/v1/sync/nodes/${nodeId}/text?fromLine=2&toLine=0&revisionId=${first.data.revisionId}`;
  expect((await phone.call('GET', rest)).data).toMatchObject({ truncated: false, lines: [{ n: 2 }] });

  content = '改过了\n第二行';
  expect(await phone.call('GET', rest)).toMatchObject({ status: 409, error: { code: 'VERSION_CONFLICT' } });
  const { data } = await phone.call('GET', '/api/v1/traffic/today');
  expect(data.chargedBytes).toBeGreaterThan(150_000);
});

test('a save travels to the host whole, and its refusal comes back with its code', async () => {
  await report('旧');
  const saves: [Record<string, unknown>, number][] = [];
  await serveAsHost(desk, space, (_claim, args, payload) => {
    saves.push([args, payload.length]);
    if (args.baseVersion !== sha256Of('旧')) throw new CodedError('VERSION_CONFLICT', '文件已被修改');
    return { result: { revisionId: 'r2', sha256: 'new' } };
  });
  const text = '新'.repeat(60_000);
  const save = (baseVersion: string, operationId: string) =>
    phone.call('POST', `/api/v1/private/workspaces/${space}/files/save`, {
      path: '正文/第1章.md',
      text,
      baseVersion,
      createOnly: false,
      encoding: 'keep',
      operationId,
    });
  expect((await save(sha256Of('旧'), 'op-1')).data).toMatchObject({ revisionId: 'r2', sha256: 'new' });
  expect(await save('other', 'op-2')).toMatchObject({
    status: 409,
    error: { code: 'VERSION_CONFLICT', message: '文件已被修改' },
  });
  expect(saves[0]).toEqual([{ baseVersion: sha256Of('旧'), createOnly: false, encoding: 'keep' }, 180_000]);
});

test('without its host a file cannot be read, and nobody else may read it', async () => {
  await report('正文');
  const path = `/api/v1/sync/nodes/${nodeId}/text`;
  expect(await phone.call('GET', path)).toMatchObject({ status: 503, error: { code: 'HOST_OFFLINE' } });
  const stranger = await bench.signIn('b@example.com', 'other');
  for (const one of [path, `/api/v1/workspaces/${space}`, `/api/v1/sync/nodes?workspaceId=${space}`]) {
    expect((await stranger.call('GET', one)).status).toBe(404);
  }
});

test('a request that the host does not answer in time ends, and the host hears of it', async () => {
  await report('正文');
  const hub = await serveAsHost(desk, space, () => new Promise(() => {}));
  const { ctx } = bench.service;
  const workspace = ctx.workspaces.table.get(space)!;
  const answer = ctx.relay.ask(workspace, { verb: 'search', args: { query: '甲' }, timeoutMs: 30 });
  await expect(answer).rejects.toMatchObject({ code: 'REQUEST_EXPIRED' });
  const { requestId } = await hub.next('private.request.cancelled');
  await expect(hub.connection.invoke('FinishResponse', requestId, 'lease', null)).rejects.toThrow(
    /LEASE_LOST/,
  );
});

test('what a host had claimed before its connection broke waits for its next connection', async () => {
  await report('正文');
  let claimed: () => void = () => {};
  const started = new Promise<void>((resolve) => {
    claimed = resolve;
  });
  const first = await serveAsHost(desk, space, () => {
    claimed();
    return new Promise(() => {});
  });
  const answer = phone.call('POST', '/api/v1/sync/nodes/dir', { workspaceId: space, path: '设定' });
  await started;
  await first.connection.stop();
  await serveAsHost(desk, space, () => ({ result: { ok: true } }));
  expect((await answer).data).toMatchObject({ path: '设定' });
});

test('a takeover needs to be asked for, gives a new epoch and stops the computer that lost', async () => {
  await report('正文');
  const hub = await serveAsHost(desk, space, () => ({}));
  const bind = (takeover: boolean) =>
    phone.call('POST', `/api/v1/private/workspaces/${space}/host/bind`, { takeover });
  const refused = await bind(false);
  expect(refused).toMatchObject({
    status: 409,
    error: { code: 'HOST_ALREADY_BOUND', detail: { hostDeviceName: 'desk', hostOnline: true } },
  });
  expect((await bind(true)).data).toEqual({ bindingEpoch: 2 });
  expect(await hub.next('private.host.replaced')).toEqual({ workspaceId: space });
  const late = await desk.call('POST', `/api/v1/private/workspaces/${space}/index`, {
    bindingEpoch: 1,
    items: [],
  });
  expect(late.error?.code).toBe('HOST_REPLACED');
  await expect(hub.connection.invoke('RegisterHost', space, 1, 1)).rejects.toThrow(
    /HubException: HOST_REPLACED:/,
  );
});
