import { mkdirSync, rmSync, truncateSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { Bench } from '../../stand-ins/service/testing';
import { Desk, sha256 } from './testing';

let bench: Bench;
let desk: Desk;

beforeEach(async () => {
  bench = new Bench();
  await bench.start();
  desk = await Desk.open(bench);
});
afterEach(async () => {
  await desk.close();
  await bench.remove();
});

const write = (path: string, content: string | Uint8Array) => writeFileSync(join(desk.root, path), content);
const baseline = (path: string) => desk.store.getIndex(desk.binding.workspaceId, path);

test('a text is described by its encoding and lines, other files by size and digest alone', async () => {
  const gbk = Buffer.from('b5dad2bbd5c20d0ab7e7c6f00d0a', 'hex');
  write('旧稿.MD', gbk);
  write('坏.txt', Buffer.from([0, 1, 2, 0xff]));
  write('无后缀', '第一章');
  for (const size of [8_388_608, 8_388_609]) {
    write(`${size}.md`, '');
    truncateSync(join(desk.root, `${size}.md`), size);
  }
  const describe = async (path: string) => (await desk.engine.indexer.describe(path)).item;
  expect(await describe('旧稿.MD')).toMatchObject({
    type: 'file',
    size: 14,
    rawSha256: sha256(gbk),
    encoding: 'gb18030',
    hasBom: false,
    lineEnding: 'crlf',
    lineCount: 2,
  });
  expect(await describe('8388608.md')).toMatchObject({ encoding: 'utf-8', lineCount: 1 });
  for (const path of ['坏.txt', '无后缀', '8388609.md']) {
    const item = await describe(path);
    expect(item).toMatchObject({ rawSha256: expect.any(String), lineCount: null });
    expect(item).not.toHaveProperty('encoding');
  }
});

test('the baseline changes only with what the service accepted', async () => {
  write('a.md', '一\r\n');
  const { indexer } = desk.engine;
  const heal = bench.service.fail({ kind: 'refuse', status: 502, path: /\/index$/ });
  await expect(indexer.upsert('a.md')).rejects.toMatchObject({ status: 502 });
  expect(baseline('a.md')).toBeUndefined();
  heal();
  const reported = await indexer.upsert('a.md', {
    authorKind: 'agent',
    commitMessage: '批准修改提案 12345678',
  });
  expect(reported).toMatchObject({
    revNo: 1,
    changed: true,
    sha256: sha256('一\r\n'),
    size: 5,
    lineCount: 1,
  });
  expect(baseline('a.md')).toMatchObject({ node_id: reported.nodeId, line_ending: 'crlf', rev_no: 1 });

  write('a.md', '二');
  vi.spyOn(desk.api, 'reportIndex').mockResolvedValueOnce({ items: [] });
  await expect(indexer.upsert('a.md')).rejects.toMatchObject({
    code: 'INDEX_FAILED',
    message: '索引上报无返回：a.md',
    status: 500,
  });
  vi.spyOn(desk.api, 'reportIndex').mockResolvedValueOnce({ items: [{ error: 'INVALID_OP' }] });
  await expect(indexer.upsert('a.md')).rejects.toMatchObject({
    code: 'INVALID_OP',
    message: '索引上报失败：a.md（INVALID_OP）',
    status: 422,
  });
  expect(baseline('a.md')).toMatchObject({ sha256: sha256('一\r\n') });
});

test('a move that the service knows nothing of reports the new path', async () => {
  write('b.md', '二');
  await desk.engine.indexer.move('a.md', 'b.md');
  expect(desk.catalogue()).toEqual(desk.disk());
  expect(baseline('b.md')).toMatchObject({ sha256: sha256('二') });
});

test('reports carry the epoch of their moment, and 200 items at most', async () => {
  const asked = vi.spyOn(desk.api, 'reportIndex');
  await desk.engine.indexer.remove([]);
  expect(asked).not.toHaveBeenCalled();
  mkdirSync(join(desk.root, 'dir'));
  write('dir/a.md', '');
  await desk.engine.indexer.upsert('dir/a.md');
  const first = desk.binding.bindingEpoch;
  desk.binding.bindingEpoch = first + 1;
  await expect(desk.engine.indexer.mkdir('dir')).rejects.toMatchObject({ code: 'HOST_REPLACED' });
  desk.binding.bindingEpoch = first;
  asked.mockClear();
  await desk.engine.indexer.remove([...Array.from({ length: 449 }, (_, i) => `${i}`), 'dir']);
  expect(asked.mock.calls.map(([, , items]) => items.length)).toEqual([200, 200, 50]);
  expect(baseline('dir/a.md')).toBeUndefined();
});

test('annotations follow their lines when the file changes', async () => {
  const moved: number[] = [];
  desk.renew({ onRelocated: (_, count) => moved.push(count) });
  write('a.md', '甲\n乙\n丙\n丁\n戊\n');
  const { nodeId, revisionId } = await desk.engine.indexer.upsert('a.md');
  const { annotation } = await desk.api.createAnnotation(
    {
      fileId: nodeId!,
      startLine: 4,
      endLine: 4,
      body: '改得更冷一些',
      quote: '丁',
      prefixText: '甲\n乙\n丙',
      suffixText: '戊',
      baseRevisionId: revisionId,
    },
    'key',
  );
  const place = async () => {
    const { startLine, endLine, anchorStatus } = await desk.api.annotation(annotation.id);
    return { startLine, endLine, anchorStatus };
  };
  write('a.md', '序\n序\n甲\n乙\n丙\n丁\n戊\n');
  bench.service.fail({ kind: 'offline', path: /relocations/, times: 1 });
  await desk.engine.indexer.upsert('a.md');
  expect(await place()).toMatchObject({ startLine: 4 });
  await desk.engine.tick();
  expect(await place()).toEqual({ startLine: 6, endLine: 6, anchorStatus: 'shifted' });
  expect(moved).toEqual([1]);

  write('a.md', '全部重写\n');
  await desk.engine.indexer.upsert('a.md');
  expect(await place()).toEqual({ startLine: 6, endLine: 6, anchorStatus: 'orphaned' });

  rmSync(join(desk.root, 'a.md'));
  await expect(desk.engine.indexer.upsert('a.md')).rejects.toMatchObject({ code: 'ENOENT' });
});
