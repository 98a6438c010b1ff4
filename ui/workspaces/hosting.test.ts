import { expect, test } from 'vitest';
import { hostingOf } from './hosting';

const host = { hostDeviceId: 'd1', hostDeviceName: '书房', hostOnline: true };

test.each([
  [
    'a cloud space, whatever it was before',
    { storageMode: 'cloud', ...host, localPath: '/书' },
    'cloud',
    null,
  ],
  ['hosted here', { hostIsMe: true, online: true, hostDeviceId: 'me', hostOnline: false }, 'here', null],
  [
    'hosted here, engine stopped',
    { hostIsMe: true, online: false, hostDeviceId: 'me' },
    'here-stopped',
    null,
  ],
  ['bound here, no host', { localPath: '/书' }, 'waiting', null],
  ['no host at all', {}, 'none', 'notice'],
  ['hosted elsewhere', host, 'elsewhere', null],
  ['hosted elsewhere, bound here', { ...host, localPath: '/书' }, 'elsewhere', 'takeover'],
  ['host offline', { ...host, hostOnline: false }, 'elsewhere-offline', 'notice'],
  [
    'host offline, bound here',
    { ...host, hostOnline: false, localPath: '/书' },
    'elsewhere-offline',
    'takeover',
  ],
] as const)('%s', (_, space, kind, banner) => {
  const hosting = hostingOf(space);
  expect([hosting.kind, hosting.banner?.kind ?? null]).toEqual([kind, banner]);
});

test('a host without a name leaves no gap', () => {
  const { pill, text, banner } = hostingOf({ hostDeviceId: 'd1' });
  expect([pill, text]).toEqual(['托管：另一台电脑（离线）', '托管于 另一台电脑 · 离线']);
  expect(banner?.text).toContain('「未知」离线');
});
