import { expect, test } from 'vitest';
import { ellipsizePath, hostStateOf } from './host-state';

test.each([
  { ws: { storageMode: 'cloud', cloudUsedBytes: 9, hostIsMe: true }, kind: 'cloud' },
  { ws: { hostIsMe: true, localPath: '/a' }, kind: 'local' },
  { ws: { hostIsMe: false, localPath: '/a', hostDeviceId: 'd' }, kind: 'remote' },
  { ws: { localPath: '/a' }, kind: 'local' },
  { ws: { hostIsMe: false, localPath: null }, kind: 'unbound' },
] as const)('$ws is $kind', ({ ws, kind }) => expect(hostStateOf(ws).kind).toBe(kind));

test.each([
  [
    'C:\\Users\\林晚舟\\Documents\\写作\\长篇\\玄幻\\长夜行舟之第一卷\\正文',
    40,
    'C:\\Users\\…\\长夜行舟之第一卷\\正文',
  ],
  ['/home/short', 52, '/home/short'],
  [`/a/${'b'.repeat(60)}`, 52, `…${'b'.repeat(51)}`],
  [`/home/x/y/z/${'c'.repeat(30)}/${'d'.repeat(30)}`, 40, `${'c'.repeat(9)}/${'d'.repeat(30)}`],
])('ellipsizePath %s', (path, max, shown) => expect(ellipsizePath(path, max)).toBe(shown));
