import { afterEach, expect, test, vi } from 'vitest';
import { fetchPages, invoke, on, onPendingInvokeChange } from './request';

afterEach(() => vi.unstubAllGlobals());

const core = (answer: (channel: string, payload: unknown) => unknown) =>
  vi.stubGlobal('nimbra', { invoke: async (channel: string, payload: unknown) => answer(channel, payload) });

test('a foreground request counts until it has settled, a background one never', async () => {
  const settle: (() => void)[] = [];
  vi.stubGlobal('nimbra', {
    invoke: () => new Promise((_, fail) => settle.push(() => fail({ code: 'TIMEOUT', message: '超时' }))),
  });
  const counts: number[] = [];
  const requests = [
    invoke('auth:profile'),
    invoke('auth:profile'),
    invoke('auth:profile', undefined, { background: true }),
  ];
  const stop = onPendingInvokeChange((count) => counts.push(count));
  for (const end of settle) end();
  await Promise.allSettled(requests);
  stop();
  expect(counts).toEqual([2, 1, 0]);
});

test('the envelope of a failure becomes an error; other failures pass unchanged', async () => {
  const record = { code: 'NOT_FOUND', message: '没有这个文件', status: 404, detail: { path: 'a' } };
  core(() => Promise.reject(record));
  const error = await invoke('auth:profile').catch((caught) => caught);
  expect(error).toBeInstanceOf(Error);
  expect(error).toMatchObject(record);

  const refusal = new Error('未授权的 IPC 通道：x');
  core(() => Promise.reject(refusal));
  expect(await invoke('auth:profile').catch((caught) => caught)).toBe(refusal);
});

test('a file made on Windows reads like the same text from anywhere else', async () => {
  core(() => ({ text: '# 大纲\r\n\r\n第一卷\n', lineEnding: 'crlf', sha256: 'a' }));
  expect(await invoke('file:read', { workspaceId: 'w', path: '大纲.md' })).toEqual({
    text: '# 大纲\n\n第一卷\n',
    lineEnding: 'crlf',
    sha256: 'a',
  });
});

test('a page without a core is a signed-out window', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  expect(await invoke('auth:restore')).toEqual({ authenticated: false });
  expect(await invoke('workspace:list')).toEqual([]);
  await expect(invoke('auth:profile')).rejects.toMatchObject({ code: 'NO_BRIDGE' });
  warn.mockRestore();
});

test('a refused subscription is logged and does nothing', () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  vi.stubGlobal('nimbra', {
    on: () => {
      throw new Error('未授权的推送通道：x');
    },
  });
  expect(() => on('ws:state', () => {})()).not.toThrow();
  expect(warn).toHaveBeenCalledOnce();
  warn.mockRestore();
});

test.each([
  { want: 0, pages: 1, items: 50, hasMore: true },
  { want: 120, pages: 3, items: 150, hasMore: true },
  { want: 999, pages: 4, items: 180, hasMore: false },
])('fetchPages reads until $want items are there', async ({ want, pages, items, hasMore }) => {
  let asked = 0;
  core((_, payload) => {
    asked += 1;
    const { limit, cursor } = payload as { limit: number; cursor?: string };
    const from = Number(cursor ?? 0);
    const to = Math.min(180, from + limit);
    const page = Array.from({ length: to - from }, (_, index) => ({ id: String(from + index) }));
    return { items: page, nextCursor: to < 180 ? String(to) : null, hasMore: to < 180, total: 180 };
  });
  const page = await fetchPages('annotation:list', { fileId: 'f' }, 50, want);
  expect([asked, page.items.length, page.hasMore, page.total]).toEqual([pages, items, hasMore, 180]);
});

test('a page that promises more without a cursor is the last one', async () => {
  core(() => ({ items: [{ id: '1' }], nextCursor: null, hasMore: true }));
  const page = await fetchPages('annotation:list', { fileId: 'f' }, 50, 100);
  expect(page).toMatchObject({ hasMore: false, nextCursor: null, total: 1 });
});
