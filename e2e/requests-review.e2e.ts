import { createHash } from 'node:crypto';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { Requests } from '../common/channels';
import { WHATEVER_IS_THERE } from '../common/write-base';
import { fingerprintOf, generateDeviceKey } from '../core/host/device-keys';
import { type Book, hostBook, takePhone } from './book';
import { ask, refusal } from './bridge';
import { createWorld, type World } from './world';

let world: World;
let book: Book;
let phone: Awaited<ReturnType<typeof takePhone>>;

const LINES = [
  '第一章',
  '',
  '雨下了一夜。',
  '天亮时，门开了。',
  '来的是一个陌生人。',
  '他什么也没说。',
  '雨停了。',
];
const PATH = '正文/第1章.md';

beforeAll(async () => {
  world = await createWorld();
  book = await hostBook(world, { [PATH]: `${LINES.join('\n')}\n` });
  phone = await takePhone(world);
});
afterAll(() => world?.end());

test('an annotation carries its place with it, and the same request makes it once', async () => {
  const { page, id } = book;
  const { id: fileId } = await book.node(PATH);
  const draft = { fileId, startLine: 5, endLine: 5, body: '陌生人从哪里来？', priority: 'high' } as const;
  const { annotation } = await ask(page, 'annotation:create', { idem: 'a', body: draft });
  expect(annotation).toMatchObject({ quote: '来的是一个陌生人。', status: 'pending' });
  expect((await ask(page, 'annotation:create', { idem: 'a', body: draft })).annotation.id).toBe(
    annotation.id,
  );
  // The phone cuts the lines around it from the page that it was sent, which ends with the last line.
  const seen = (await phone('GET', `/api/v1/sync/nodes/${fileId}/text`)).data.lines as { text: string }[];
  const around = (from: number, to: number) =>
    seen
      .slice(from, to)
      .map((line) => line.text)
      .join('\n');
  const context = { quote: around(4, 5), prefixText: around(1, 4), suffixText: around(5, 8) };
  const { data } = await phone('POST', '/api/v1/annotations', { ...draft, ...context });
  const fromPhone = data.annotation.id as string;
  const whole = { fileId, startLine: 0, endLine: 0, body: '节奏太慢' };
  const second = (await ask(page, 'annotation:create', { body: whole })).annotation;

  // Its own lines are gone: only the lines around them can tell where it belongs.
  const edited = ['题记', ...LINES, ''].join('\n').replace('来的是一个陌生人。', '故人来了。');
  await ask(page, 'file:write', { workspaceId: id, path: PATH, text: edited, ...WHATEVER_IS_THERE });
  const read = () => ask(page, 'annotation:get', { id: annotation.id });
  await expect.poll(read).toMatchObject({ startLine: 6, anchorStatus: 'shifted' });

  expect(await ask(page, 'annotation:get', { id: fromPhone })).toMatchObject({ anchorStatus: 'shifted' });
  await ask(page, 'annotation:delete', { id: fromPhone });

  const { updatedAt } = await read();
  const moved = { id: annotation.id, startLine: 4, endLine: 5 };
  const relocated = await ask(page, 'annotation:relocate', { ...moved, ifUnmodifiedSince: updatedAt });
  expect(relocated).toMatchObject({ quote: '雨下了一夜。\n天亮时，门开了。', anchorStatus: 'anchored' });
  expect(await refusal(page, 'annotation:relocate', { ...moved, ifUnmodifiedSince: '2020-01-01' })).toMatch(
    /^ANNOTATION_CONFLICT/,
  );
  await ask(page, 'annotation:update', { id: annotation.id, body: { body: '改一改' } });
  await ask(page, 'annotation:reply', { id: annotation.id, body: '好', newStatus: 'resolved' });
  await ask(page, 'annotation:status', { id: second.id, status: 'rejected' });
  expect(await read()).toMatchObject({ body: '改一改', status: 'resolved', replies: [{ body: '好' }] });
  expect((await ask(page, 'annotation:events', { id: annotation.id })).length).toBeGreaterThan(2);

  const mine = { status: 'resolved', workspaceId: id };
  expect((await ask(page, 'annotation:mine', mine)).map((one) => one.id)).toEqual([annotation.id]);
  expect(await ask(page, 'annotation:mine', { ...mine, page: true })).toMatchObject({ hasMore: false });
  const ping = { workspaceId: id, annotationId: annotation.id, editing: true };
  expect(await ask(page, 'annotation:editing-ping', ping)).toEqual({ ok: true });
  await ask(page, 'annotation:delete', { id: annotation.id });
  expect((await ask(page, 'annotation:list', { fileId })).map((one) => one.id)).toEqual([second.id]);
});

/** A change by an assistant that waits for approval. */
async function propose(replacement: string): Promise<string> {
  const { id: nodeId } = await book.node(PATH);
  const edits = [{ startLine: 1, endLine: 1, replacement }];
  const { data } = await phone('POST', '/api/agent/v1/files/patch', { nodeId, edits });
  return data.proposalId;
}

test('a change is approved only by whoever has seen it', async () => {
  const { page, id } = book;
  const proposal = await propose('序章');
  const approve = { id: proposal, decision: 'approve' } as const;
  expect(await refusal(page, 'proposal:decide', approve)).toBe('DIFF_NOT_VIEWED 请先查看差异再批准');
  const { diff, stale } = await ask(page, 'proposal:diff', { id: proposal });
  expect([diff.includes('+序章'), stale]).toEqual([true, false]);

  // A wrong clock costs one more try, with the service's time; a second refusal is the user's to see.
  const serverTime = new Date(Date.now() + 60_000).toISOString();
  const skew = { kind: 'refuse', status: 409, code: 'APPROVAL_CLOCK_SKEW', detail: { serverTime } } as const;
  world.service.fail({ ...skew, path: /\/decide$/, times: 2 });
  expect(await refusal(page, 'proposal:decide', approve)).toMatch(/^APPROVAL_CLOCK_SKEW/);
  world.service.fail({ ...skew, path: /\/decide$/, times: 1 });
  expect(await ask(page, 'proposal:decide', approve)).toMatchObject({ state: 'applied' });
  expect(book.bytes(PATH).toString()).toMatch(/^序章\n/);
  expect(await refusal(page, 'proposal:decide', approve)).toMatch(/^DIFF_NOT_VIEWED/);

  const unwanted = await propose('楔子');
  const pending = () => ask(page, 'proposal:list', { workspaceId: id, state: 'pending' });
  expect((await pending()).map((one) => one.proposalId)).toEqual([unwanted]);
  await ask(page, 'proposal:decide', { id: unwanted, decision: 'reject' });
  expect(await pending()).toEqual([]);
});

test('trusting a device names the key when it has offered more than one', async () => {
  const { page } = book;
  const proposal = await propose('楔子');
  const keys = [generateDeviceKey(), generateDeviceKey()].map((key) => key.publicKeySpki);
  for (const publicKey of keys) {
    await phone('POST', '/api/v1/devices/me/key', { alg: 'ES256', publicKey });
    const { data } = await phone('POST', `/api/v1/private/proposals/${proposal}/decide`, {
      decision: 'approve',
      decidedAt: new Date().toISOString(),
      signature: '',
      diffSha256: createHash('sha256').digest('hex'),
    });
    expect(data.errorCode).toBe('APPROVAL_UNTRUSTED_DEVICE');
  }
  const { pending } = await ask(page, 'host:trust-list');
  expect(pending.map((request) => request.publicKey)).toEqual(keys);
  const { deviceId } = pending[0]!;
  expect(await refusal(page, 'host:trust', { deviceId })).toBe(
    'INVALID_ARGUMENT 这台设备有多把待确认的密钥，请核对指纹后选定一把',
  );
  await ask(page, 'host:trust', { deviceId, publicKey: keys[1] });
  const fingerprint = fingerprintOf(keys[1]!);
  expect(await ask(page, 'host:trust-list')).toMatchObject({
    pending: [],
    trusted: [{ deviceId, fingerprint, label: '手机' }],
  });
  await ask(page, 'host:untrust', { deviceId });
  expect((await ask(page, 'host:trust-list')).trusted).toEqual([]);
  expect(await refusal(page, 'host:trust', { deviceId })).toBe(
    'INVALID_ARGUMENT 没有这台设备的公钥，无法信任',
  );
});

test('the engine of a book is steered, and one that does not run answers calmly', async () => {
  const { page, id } = book;
  const here = { workspaceId: id };
  const phase = async () => (await ask(page, 'sync:status', here)).phase;
  // The window writes it when it knows the book, which may be in the middle of a scan.
  await book.node('写作任务/驾驶舱快照.json');
  await ask(page, 'sync:pause', here);
  expect(await phase()).toBe('paused');
  await ask(page, 'sync:resume', here);
  await expect.poll(phase).toBe('idle');
  expect((await ask(page, 'sync:status')).map((one) => one.workspaceId)).toEqual([id]);
  expect(await ask(page, 'sync:force-scan', here)).toEqual({ total: 4, indexable: 4, skipped: 0 });
  expect(await ask(page, 'sync:manifest-check', here)).toEqual({ onlyLocal: 0, onlyServer: 0, diff: 0 });
  expect(await ask(page, 'host:status', here)).toMatchObject({ role: 'host', info: { isMe: true } });
  await ask(page, 'host:takeover', here);
  expect(await ask(page, 'host:status')).toEqual([{ workspaceId: id, role: 'host', info: null }]);

  const { id: workspaceId } = await ask(page, 'workspace:create', { name: '未绑定' });
  const elsewhere = { workspaceId, path: '一.md' };
  const notHere = 'NOT_BOUND 该空间不由本机托管（未绑定本地文件夹或目录上报未启动）';
  const answers: Partial<Record<keyof Requests, unknown>> = {};
  for (const channel of ['sync:pause', 'sync:retry', 'sync:retry-all', 'sync:skipped-ignore'] as const) {
    answers[channel] = await ask(page, channel, elsewhere);
  }
  expect(Object.values(answers)).toEqual(Array(4).fill({ ok: true }));
  expect(await ask(page, 'sync:status', elsewhere)).toMatchObject({ phase: 'idle', message: '未运行' });
  expect(await ask(page, 'sync:skipped-list', elsewhere)).toEqual([]);
  expect(await ask(page, 'sync:confirm-deletes', elsewhere)).toEqual({ ok: true, confirmed: 0 });
  expect(await refusal(page, 'sync:force-scan', elsewhere)).toBe(notHere);
  expect(await refusal(page, 'sync:manifest-check', elsewhere)).toBe(notHere);
  expect(await ask(page, 'host:status', elsewhere)).toMatchObject({ role: 'none' });
});

test('feedback reaches the service, and a stage gets its prose skill', async () => {
  const { page } = book;
  const sent = await ask(page, 'feedback:submit', { content: '很好用', contact: '  ' });
  expect(Object.keys(sent)).toEqual(['id']);
  const { items } = await ask(page, 'feedback:mine');
  expect(items).toEqual([expect.objectContaining({ id: sent.id, content: '很好用' })]);
  expect(await ask(page, 'writing:prose-skill', { stage: 'write' })).toMatchObject({ stage: 'write' });
});

test('a change whose chapter has changed since it was read stays open, with its words', async () => {
  const { page, id } = book;
  const proposal = await propose('尾声');
  await ask(page, 'proposal:diff', { id: proposal });
  book.put(PATH, `${book.bytes(PATH)}他没有打伞。\n`);
  const approve = { id: proposal, decision: 'approve' } as const;
  expect(await refusal(page, 'proposal:decide', approve)).toMatch(/^VERSION_CONFLICT/);
  const pending = await ask(page, 'proposal:list', { workspaceId: id, state: 'pending' });
  expect(pending.map(({ proposalId }) => proposalId)).toContain(proposal);
  expect((await ask(page, 'proposal:diff', { id: proposal })).diff).toContain('+尾声');
});
