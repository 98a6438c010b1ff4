import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { beforeEach, expect, it, vi } from 'vitest';
import { CodedError } from '../../common/errors';
import { handle, num, type RawArg } from './channels';
import { askedByOurPage } from './windows';

type Reply = (event: object, arg?: unknown) => Promise<unknown>;

const desktop = vi.hoisted(() => ({ replies: new Map<string, unknown>() }));
vi.mock('electron', () => ({
  ipcMain: { handle: (channel: string, reply: unknown) => desktop.replies.set(channel, reply) },
}));

const PAGE = pathToFileURL(join(import.meta.dirname, '../ui/index.html')).href;
const frame = (url: string, parent: object | null = null) => ({ senderFrame: { url, parent } });

let answer: (arg: RawArg) => unknown;
const ask = (event: object, arg?: unknown) => (desktop.replies.get('file:read') as Reply)(event, arg);

beforeEach(() => {
  answer = (arg) => arg;
  handle('file:read', (arg) => answer(arg) as never, askedByOurPage);
});

it('answers our own pages alone, and not what they may have embedded', async () => {
  expect(await ask(frame(`${PAGE}#doc?nodeId=1`), { path: 'a' })).toEqual({ path: 'a' });
  const read = vi.fn();
  answer = read;
  for (const event of [
    frame('https://example.com/ui/index.html'),
    frame(PAGE.replace('index.html', 'other.html')),
    frame('about:blank'),
    frame(PAGE, frame(PAGE).senderFrame),
    { senderFrame: null },
  ]) {
    expect(await ask(event)).toEqual({ __nimbraError: { code: 'FORBIDDEN', message: '请求来自未知页面' } });
  }
  expect(read).not.toHaveBeenCalled();
});

it.each<[unknown, object]>([
  [new Error('坏了'), { code: 'INTERNAL', message: '坏了' }],
  ['x', { code: 'INTERNAL', message: 'x' }],
  [
    new CodedError('TIMEOUT', '超时', 408, { path: '/a' }),
    { code: 'TIMEOUT', message: '超时', status: 408, detail: { path: '/a' } },
  ],
])('tells a failure without its stack: %s', async (thrown, record) => {
  answer = () => Promise.reject(thrown);
  expect(await ask(frame(PAGE))).toEqual({ __nimbraError: record });
});

it('takes a missing argument for an empty one, and the text 0 for none', async () => {
  expect([await ask(frame(PAGE)), await ask(frame(PAGE), null), await ask(frame(PAGE), 0)]).toEqual([
    {},
    {},
    0,
  ]);
  expect([num('0', 5), num(0, 5), num(null, 5), num('12', 5), num('abc')]).toEqual([5, 0, 5, 12, 0]);
});
