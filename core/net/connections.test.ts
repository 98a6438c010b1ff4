import { createServer, type Server, type ServerResponse } from 'node:http';
import type { AddressInfo, Socket } from 'node:net';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { readAnew, renewConnections } from './connections';

let server: Server;
let url: string;
let sockets: Socket[];
/** Not answered yet. */
let open: ServerResponse[];

beforeEach(async () => {
  sockets = [];
  open = [];
  server = createServer((request, response) => {
    sockets.push(request.socket);
    if (request.url === '/later') open.push(response);
    else response.end('here');
  });
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done));
  url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});
afterEach(() => {
  vi.useRealTimers();
  server.closeAllConnections();
  server.close();
});

const read = async (path = '/') => (await fetch(url + path)).text();

it('uses no old connection again, and ends what still waits for one', async () => {
  await read();
  const lost = read('/later').catch(() => 'lost');
  await expect.poll(() => open.length).toBe(1);
  const old = [...sockets];
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  renewConnections();
  expect(await read()).toBe('here');
  expect(old).not.toContain(sockets.at(-1));
  vi.advanceTimersByTime(20_000);
  expect(await lost).toBe('lost');
});

it('lets a request end that is still being answered', async () => {
  const slow = read('/later');
  await expect.poll(() => open.length).toBe(1);
  renewConnections();
  open[0]!.end('in the end');
  expect(await slow).toBe('in the end');
});

it('asks again at once for what was being read', async () => {
  const slow = readAnew(async ({ signal }) => (await fetch(`${url}/later`, { signal })).text());
  await expect.poll(() => open.length).toBe(1);
  renewConnections();
  await expect.poll(() => open.length).toBe(2);
  open[1]!.end('the second time');
  expect(await slow).toBe('the second time');
});

it('lets a slow read end where connections are given up again and again', async () => {
  const slow = readAnew(async ({ signal }) => (await fetch(`${url}/later`, { signal })).text());
  for (const asked of [1, 2, 3]) {
    await expect.poll(() => open.length).toBe(asked);
    renewConnections();
  }
  open[0]!.end('in the end');
  expect(await slow).toBe('in the end');
});
