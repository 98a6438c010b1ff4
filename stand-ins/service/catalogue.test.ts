/*
 * Tests how a workspace's file tree, annotations and stored data behave when a signed-in device
 * reports changes over the API. Each test starts with a new bench, one device, one workspace and a
 * host binding; the epoch from that binding goes along with each report. `report` sends changes
 * and returns one answer per item, and `names` reads the resulting tree back. Several tests stop
 * and start the bench to show that the state comes back from disk.
 */
import { appendFileSync, writeFileSync } from 'node:fs';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { sha256Of } from './relay';
import { Bench, type TestDevice } from './testing';

let bench: Bench;
let desk: TestDevice;
let space: string;
let epoch: number;

// The order matters: the workspace needs a signed-in device, and the binding needs the workspace
// id.
beforeEach(async () => {
  bench = new Bench();
  await bench.start();
  desk = await bench.signIn('a@example.com', 'desk');
  space = (await desk.call('POST', '/api/v1/workspaces', { name: '长篇' })).data.id;
  epoch = (await desk.call('POST', `/api/v1/private/workspaces/${space}/host/bind`, {})).data.bindingEpoch;
});
afterEach(() => bench.remove());

/**
 * Builds an upsert item whose size and digest fit the content. The line count is always 1, even
 * for text with a line break.
 */
const file = (path: string, content: string) => ({
  op: 'upsert',
  path,
  type: 'file',
  size: Buffer.byteLength(content),
  rawSha256: sha256Of(content),
  lineCount: 1,
  mtimeMs: 0,
});

async function report(...items: object[]) {
  const path = `/api/v1/private/workspaces/${space}/index`;
  return (await desk.call('POST', path, { bindingEpoch: epoch, items })).data.items;
}

const names = async (folder = '') => {
  const query = `workspaceId=${space}${folder ? `&path=${encodeURIComponent(folder)}` : ''}`;
  const { data } = await desk.call('GET', `/api/v1/sync/nodes?${query}`);
  return data.map((node: { name: string }) => node.name);
};

// One call mixes good and bad items to show that a refusal does not undo its neighbours. The third
// path differs from the second only in the case of its extension. Chapter 9 must be listed before
// chapter 10, which plain string order would reverse.
test('reports build the tree, each item with an answer of its own', async () => {
  const items = await report(
    file('正文/第10章.md', '十'),
    file('正文/第9章.md', '九'),
    file('正文/第9章.MD', '九'),
    { op: 'move', path: '没有.md', newPath: '也没有.md' },
    { op: 'copy', path: 'a.md' },
    file('../a.md', ''),
  );
  expect(items.map((item: { error?: string }) => item.error)).toEqual([
    undefined,
    undefined,
    'PATH_CASE_CONFLICT',
    'NOT_FOUND',
    'INVALID_OP',
    'INVALID_ARGUMENT',
  ]);
  expect(await names()).toEqual(['正文']);
  expect(await names('正文')).toEqual(['第9章.md', '第10章.md']);
});

// Only the folder is named in the move, yet the file below it must show the new path under its old
// id.
test('a moved folder takes its files along, and their ids stay', async () => {
  const [{ nodeId }] = await report(file('草稿/一/第1章.md', '一'));
  await report({ op: 'move', path: '草稿', newPath: '正文' });
  const { data } = await desk.call('GET', `/api/v1/sync/nodes/${nodeId}`);
  expect(data).toMatchObject({ path: '正文/一/第1章.md', ext: 'md' });
  expect(await names()).toEqual(['正文']);
});

test('a file that is deleted and comes back keeps its id and its annotations', async () => {
  const [{ nodeId, revNo }] = await report(file('第1章.md', '一'));
  const body = { fileId: nodeId, startLine: 1, endLine: 1, body: '改紧凑些', quote: '一' };
  await desk.call('POST', '/api/v1/annotations', body);
  await report({ op: 'delete', path: '第1章.md' });
  expect((await desk.call('GET', `/api/v1/sync/nodes/${nodeId}`)).status).toBe(404);
  const [again] = await report(file('第1章.md', '二'));
  // The revision goes up by exactly one, so the deletion in between takes no number. The open
  // annotation is handed back in `relocate` for the host to find its place in the new text.
  expect(again).toMatchObject({ nodeId, revNo: revNo + 1, changed: true });
  expect(again.relocate).toMatchObject([{ quote: '一', startLine: 1 }]);
});

// Two nodes have had the same path here. The moved draft keeps its own id and starts with no open
// annotations, while the old annotation still names the path of its deleted file. The restart
// shows that this holds for data read from disk as well.
test('a file that takes the place of a deleted one does not take its annotations, also after a restart', async () => {
  const [old, draft] = await report(file('第1章.md', '一'), file('草稿.md', '二'));
  const body = { fileId: old.nodeId, startLine: 0, endLine: 0, body: '重写' };
  const { annotation } = (await desk.call('POST', '/api/v1/annotations', body)).data;
  await report({ op: 'delete', path: '第1章.md' }, { op: 'move', path: '草稿.md', newPath: '第1章.md' });
  await bench.stop();
  await bench.start();
  const { data } = await desk.call('GET', `/api/v1/sync/nodes?workspaceId=${space}`);
  expect(data).toMatchObject([{ id: draft.nodeId, openAnnotationCount: 0 }]);
  expect((await desk.call('GET', `/api/v1/annotations/${annotation.id}`)).data.file.path).toBe('第1章.md');
});

test('annotations follow the places that the host finds', async () => {
  const [{ nodeId }] = await report(file('第1章.md', '一'));
  const body = { fileId: nodeId, startLine: 1, endLine: 1, body: '改', quote: '一' };
  const { annotation } = (await desk.call('POST', '/api/v1/annotations', body)).data;
  const [{ revisionId }] = await report(file('第1章.md', '新\n一'));
  const results = [
    { annotationId: annotation.id, status: 'shifted', startLine: 2, endLine: 2, newQuote: null },
  ];
  const send = async () => {
    const path = `/api/v1/private/workspaces/${space}/relocations`;
    return (await desk.call('POST', path, { bindingEpoch: epoch, nodeId, revisionId, results })).data.applied;
  };
  // The device must be listening before the results are sent. Sending them twice applies them
  // once: the second call counts 0.
  const { events, next } = await desk.hub();
  expect([await send(), await send()]).toEqual([1, 0]);
  expect(await next('annotation.relocated')).toEqual({ workspaceId: space, nodeId });
  // Windows take that event for a question to the author
  expect(events.map((event) => event.name)).not.toContain('annotation.updated');
  const { data } = await desk.call('GET', `/api/v1/annotations/${annotation.id}`);
  expect(data).toMatchObject({ startLine: 2, anchorStatus: 'shifted', quote: '一' });
});

// The contents `旧` and `新` are both three bytes long in UTF-8, so only the digest can tell them
// apart.
test('the consistency check names what either side lacks', async () => {
  await report(file('同.md', '同'), file('旧.md', '旧'), file('只在服务端.md', '多'));
  const item = (path: string, content: string) => ({
    path,
    size: Buffer.byteLength(content),
    sha256: sha256Of(content),
  });
  const items = [item('同.md', '同'), item('旧.md', '新'), item('只在本机.md', '少')];
  const { data } = await desk.call('POST', '/api/v1/sync/manifest', { workspaceId: space, items });
  expect(data).toEqual({
    onlyLocal: [{ path: '只在本机.md' }],
    diff: [{ path: '旧.md' }],
    onlyServer: [{ path: '只在服务端.md', type: 'file' }],
  });
});

test('everything is there after a restart, also when the last write was cut off', async () => {
  const [{ nodeId }] = await report(file('第1章.md', '一'));
  await bench.stop();
  // Leaves an unfinished JSON entry at the end of the log, as a crash in the middle of a write
  // would. The second restart shows that the first one left a log that can still be read.
  appendFileSync(`${bench.dataDir}/service.log`, '[["nodes","x",{"id":"x"');
  await bench.start();
  expect((await desk.call('GET', `/api/v1/sync/nodes/${nodeId}`)).data.path).toBe('第1章.md');
  await bench.stop();
  await bench.start();
  expect(await names()).toEqual(['第1章.md']);
});

test('a second service leaves the folder of a running one alone', async () => {
  const lock = `${bench.dataDir}/service.lock`;
  // The parent process is alive while the test runs and is not this one, so its id can stand for
  // another running service.
  const other = String(process.ppid);
  await bench.stop();
  writeFileSync(lock, other);
  await expect(bench.start()).rejects.toMatchObject({ code: 'FOLDER_IN_USE' });
  // Left by a process that is gone, or whose id another one has by now
  for (const left of ['999999999', `${other} 1`]) {
    writeFileSync(lock, left);
    await bench.start();
    await bench.stop();
  }
});
