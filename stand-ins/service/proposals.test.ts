import { afterEach, beforeEach, expect, test } from 'vitest';
import { CodedError } from '../../common/errors';
import { sha256Of } from './relay';
import { Bench, type Claim, type HostAnswer, serveAsHost, type TestDevice } from './testing';

let bench: Bench;
let desk: TestDevice;
let phone: TestDevice;
let proposalId: string;
let answer: (claim: Claim, args: Record<string, unknown>) => HostAnswer;

beforeEach(async () => {
  bench = new Bench();
  await bench.start();
  desk = await bench.signIn('a@example.com', 'desk');
  phone = await bench.signIn('a@example.com', 'phone');
  const space = (await desk.call('POST', '/api/v1/workspaces', { name: '长篇' })).data.id;
  answer = () => ({ result: { targetSha256: 'new', addedLines: 1, removedLines: 1 } });
  await serveAsHost(desk, space, (claim, args) => answer(claim, args));
  const item = {
    op: 'upsert',
    path: '第1章.md',
    type: 'file',
    size: 3,
    rawSha256: sha256Of('一'),
    lineCount: 1,
  };
  const index = `/api/v1/private/workspaces/${space}/index`;
  const { data } = await desk.call('POST', index, { bindingEpoch: 1, items: [item] });
  const patch = { nodeId: data.items[0].nodeId, edits: [{ startLine: 1, endLine: 1, replacement: '壹' }] };
  proposalId = (await phone.call('POST', '/api/agent/v1/files/patch', patch)).data.proposalId;
});
afterEach(() => bench.remove());

const decide = (device: TestDevice, body: object = {}) =>
  device.call('POST', `/api/v1/private/proposals/${proposalId}/decide`, {
    decision: 'approve',
    decidedAt: new Date().toISOString(),
    signature: 'signed',
    diffSha256: 'viewed',
    ...body,
  });

test('the host reads the diff itself, other devices read it through the relay', async () => {
  answer = () => ({ content: Buffer.from('-一\n+壹\n'), result: { state: 'pending', stale: false } });
  const path = `/api/v1/private/proposals/${proposalId}/diff`;
  expect((await desk.call('GET', path)).error?.code).toBe('READ_LOCALLY');
  expect((await phone.call('GET', path)).data).toMatchObject({ diff: '-一\n+壹\n', stale: false });
});

test('an approval needs a registered key and a right clock, and reaches the host with all that was signed', async () => {
  expect((await decide(phone)).error?.code).toBe('DEVICE_KEY_MISSING');
  await phone.call('POST', '/api/v1/devices/me/key', { alg: 'ES256', publicKey: 'a2V5' });
  const late = await decide(phone, { decidedAt: new Date(Date.now() - 11 * 60_000).toISOString() });
  expect(late.error).toMatchObject({
    code: 'APPROVAL_CLOCK_SKEW',
    detail: { serverTime: expect.any(String) },
  });

  let sent: Record<string, unknown> = {};
  answer = (_claim, args) => {
    sent = args;
    throw new CodedError('APPROVAL_UNTRUSTED_DEVICE', '请在托管电脑上确认');
  };
  expect((await decide(phone)).data).toEqual({ state: 'pending', errorCode: 'APPROVAL_UNTRUSTED_DEVICE' });
  expect(sent).toMatchObject({
    proposalId,
    deviceId: phone.deviceId,
    deviceName: 'phone',
    publicKey: 'a2V5',
    baseVersion: sha256Of('一'),
    signature: 'signed',
    diffSha256: 'viewed',
  });

  answer = () => ({ result: { appliedSha256: 'new' } });
  expect((await decide(phone)).data).toEqual({ state: 'applied', errorCode: null });
  expect((await decide(phone)).error?.code).toBe('PROPOSAL_ALREADY_DECIDED');
});

test('a rejected proposal leaves the host and the list', async () => {
  const verbs: string[] = [];
  answer = ({ verb }) => {
    verbs.push(verb);
    return { result: { ok: true, state: 'rejected' } };
  };
  expect((await decide(phone, { decision: 'reject' })).data.state).toBe('rejected');
  expect(verbs).toEqual(['dropProposal']);
  expect((await phone.call('GET', '/api/v1/private/proposals?state=pending')).data.items).toEqual([]);
});
