import { afterEach, beforeEach, expect, test } from 'vitest';
import { Bench, call } from './testing';

let bench: Bench;

beforeEach(async () => {
  bench = new Bench();
  await bench.start();
});
afterEach(() => bench.remove());

test('registration signs in, and a second one with the same address is refused', async () => {
  const body = {
    email: 'A@example.com',
    password: 'secret-1',
    nickname: '阿青',
    device: { fingerprint: 'f1' },
  };
  const { data } = await call(bench.service.url, 'POST', '/api/v1/auth/register', body);
  expect(data).toMatchObject({ nickname: '阿青', expiresIn: 7200 });
  const profile = await call(bench.service.url, 'GET', '/api/v1/me/profile', undefined, {
    Authorization: `Bearer ${data.accessToken}`,
  });
  expect(profile.data).toMatchObject({ userId: data.userId, email: 'a@example.com' });
  const again = await call(bench.service.url, 'POST', '/api/v1/auth/register', body);
  expect(again).toMatchObject({ status: 409, error: { code: 'EMAIL_TAKEN' } });
});

test('a refresh token is spent once the pair that followed it is used, not when the reply was lost', async () => {
  const device = await bench.signIn('a@example.com');
  const refresh = (refreshToken: string) =>
    call(bench.service.url, 'POST', '/api/v1/auth/refresh', { refreshToken });
  const lost = await refresh(device.refreshToken);
  const next = await refresh(device.refreshToken);
  expect(next.status).toBe(200);
  expect((await refresh(lost.data.refreshToken)).status).toBe(401);

  // The access token from before the renewal says nothing about the reply.
  await device.call('GET', '/api/v1/me/profile');
  const again = await refresh(device.refreshToken);
  expect(again.status).toBe(200);
  await call(bench.service.url, 'GET', '/api/v1/me/profile', undefined, {
    Authorization: `Bearer ${again.data.accessToken}`,
  });
  expect((await refresh(device.refreshToken)).status).toBe(401);

  const last = await refresh(again.data.refreshToken);
  expect((await refresh(last.data.refreshToken)).status).toBe(200);
  expect((await refresh(again.data.refreshToken)).status).toBe(401);
});

test('a forged, a missing and a revoked token are no sign-in', async () => {
  const desk = await bench.signIn('a@example.com', 'desk');
  const phone = await bench.signIn('a@example.com', 'phone');
  const [head, , signature] = desk.token.split('.');
  const claims = JSON.parse(Buffer.from(desk.token.split('.')[1]!, 'base64url').toString());
  const forged = `${head}.${Buffer.from(JSON.stringify({ ...claims, exp: 9e9 })).toString('base64url')}.${signature}`;
  const status = async (token: string) =>
    (await call(bench.service.url, 'GET', '/api/v1/devices', undefined, { Authorization: `Bearer ${token}` }))
      .status;
  expect(await status(forged)).toBe(401);
  expect(await status('')).toBe(401);

  const { data } = await desk.call('GET', '/api/v1/devices');
  expect(data.activeCount).toBe(2);
  expect(data.items.filter((one: { isCurrent: boolean }) => one.isCurrent)).toHaveLength(1);
  await desk.call('DELETE', `/api/v1/devices/${phone.deviceId}`);
  expect((await phone.call('GET', '/api/v1/devices')).status).toBe(401);
  expect(
    (await call(bench.service.url, 'POST', '/api/v1/auth/refresh', { refreshToken: phone.refreshToken }))
      .status,
  ).toBe(401);
});

test('the same computer keeps its device id, also after a restart of the service', async () => {
  const first = await bench.signIn('a@example.com', 'desk');
  await bench.stop();
  await bench.start();
  expect((await first.call('GET', '/api/v1/me/profile')).status).toBe(200);
  expect((await bench.signIn('a@example.com', 'desk')).deviceId).toBe(first.deviceId);
});

test('a one-time code signs in once and gives way after five wrong tries', async () => {
  bench.service.createAccount('a@example.com', 'secret-1');
  const { url, ctx } = bench.service;
  const target = 'a@example.com';
  const verify = (code: string) =>
    call(url, 'POST', '/api/v1/auth/otp/verify', { target, code, purpose: 'login' });
  await call(url, 'POST', '/api/v1/auth/otp/send', { target, purpose: 'login' });
  const code = ctx.accounts.codeFor(target)!;
  expect((await verify(code)).data.accessToken).toBeTruthy();
  expect((await verify(code)).error?.code).toBe('OTP_INVALID');

  await call(url, 'POST', '/api/v1/auth/otp/send', { target, purpose: 'login' });
  for (let tries = 0; tries < 5; tries += 1) await verify('wrong');
  expect((await verify(ctx.accounts.codeFor(target)!)).error?.code).toBe('OTP_INVALID');
});

test('a one-time code is for its own address, and new ones do not come without end', async () => {
  bench.service.createAccount('a@example.com', 'secret-1');
  const { url, ctx } = bench.service;
  const send = (target: string, purpose?: string) =>
    call(url, 'POST', '/api/v1/auth/otp/send', { target, purpose });
  await send('x:a@example.com');
  const body = { target: 'a@example.com', code: ctx.accounts.codeFor('x:a@example.com') };
  expect((await call(url, 'POST', '/api/v1/auth/otp/verify', body)).error?.code).toBe('OTP_INVALID');
  expect((await send('a@example.com')).status).toBe(200);
  expect((await send('a@example.com', 'other')).error?.code).toBe('OTP_TOO_FREQUENT');
});

test('a new password ends every sign-in', async () => {
  const device = await bench.signIn('a@example.com');
  const { url, ctx } = bench.service;
  const target = 'a@example.com';
  await call(url, 'POST', '/api/v1/auth/otp/send', { target, purpose: 'reset' });
  const code = ctx.accounts.codeFor(target);
  await call(url, 'POST', '/api/v1/auth/password/reset', { target, code, newPassword: 'secret-2' });
  expect((await device.call('GET', '/api/v1/me/profile')).status).toBe(401);
  const login = (password: string) => call(url, 'POST', '/api/v1/auth/login', { account: target, password });
  expect((await login('secret-1')).error?.code).toBe('INVALID_CREDENTIALS');
  expect((await login('secret-2')).status).toBe(200);
});

test('the service fails as it is told to', async () => {
  const device = await bench.signIn('a@example.com');
  const { service } = bench;
  const profile = () =>
    fetch(`${service.url}/api/v1/me/profile`, { headers: { Authorization: `Bearer ${device.token}` } });

  service.fail({ kind: 'refuse', status: 401, path: '/api/v1/me', times: 1 });
  expect((await profile()).status).toBe(401);
  expect((await profile()).status).toBe(200);

  service.fail({ kind: 'html', status: 502 });
  const gateway = await profile();
  expect([gateway.status, gateway.headers.get('content-type')]).toEqual([502, 'text/html; charset=utf-8']);
  service.heal();

  service.fail({ kind: 'login-page' });
  expect((await (await profile()).text()).startsWith('<!doctype html>')).toBe(true);
  service.heal();

  const online = service.fail({ kind: 'offline' });
  await expect(profile()).rejects.toThrow();
  online();
  expect((await profile()).status).toBe(200);
});
