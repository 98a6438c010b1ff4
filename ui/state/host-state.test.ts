import { expect, test } from 'vitest';
import { bookFolderOf, ellipsizePath, hostStateOf } from './host-state';

test.each([
  { ws: { storageMode: 'cloud', cloudUsedBytes: 9, hostIsMe: true }, kind: 'cloud', folder: null },
  { ws: { hostIsMe: true, localPath: '/a' }, kind: 'local', folder: '/a' },
  { ws: { hostIsMe: false, localPath: '/a', hostDeviceId: 'd' }, kind: 'remote', folder: null },
  { ws: { localPath: '/a' }, kind: 'local', folder: '/a' },
  { ws: { hostIsMe: false, localPath: null }, kind: 'unbound', folder: null },
] as const)('$ws is $kind, its files in $folder', ({ ws, kind, folder }) => {
  expect([hostStateOf(ws).kind, bookFolderOf(ws)]).toEqual([kind, folder]);
});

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
