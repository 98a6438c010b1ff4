import { beforeEach, expect, test, vi } from 'vitest';
import type { LatestRelease } from '../../common/records/app';
import { checkForUpdate } from './update';

const shell = vi.hoisted(() => ({ answer: 0, told: [] as string[], opened: [] as string[] }));
vi.mock('electron', () => ({
  app: { getVersion: () => '1.2.0' },
  dialog: {
    showMessageBox: async ({ message }: { message: string }) => {
      shell.told.push(message);
      return { response: shell.answer };
    },
  },
  shell: { openExternal: async (address: string) => void shell.opened.push(address) },
}));
beforeEach(() => Object.assign(shell, { answer: 0, told: [], opened: [] }));

const PAGE = 'https://example.com/download';
const offer = (version: string, downloadUrl = PAGE) => ({
  latestRelease: async (): Promise<LatestRelease> => ({
    version,
    downloadUrl,
    releaseNotes: '',
    forceUpdate: false,
  }),
});

test.each([
  ['the way to the download', PAGE, 0, [PAGE]],
  ['nothing for "not now"', PAGE, 1, []],
  ['no program of this computer', 'file:///C:/Windows/System32/cmd.exe', 0, []],
  ['nothing without an address', '', 0, []],
])('a newer version opens %s', async (_, address, answer, opened) => {
  shell.answer = answer;
  await checkForUpdate(offer('1.10.0', address), false);
  expect(shell).toMatchObject({ told: ['栖墨 1.10.0 可用（当前 1.2.0）'], opened });
});

test('only who asked hears that there is nothing new, or that nobody could say', async () => {
  const silent = { latestRelease: () => Promise.reject(new Error('连不上')) };
  for (const releases of [offer('1.2'), silent]) await checkForUpdate(releases, false);
  expect(shell.told).toEqual([]);
  for (const releases of [offer('1.2'), silent]) await checkForUpdate(releases, true);
  expect(shell.told).toEqual(['已是最新版本（1.2.0）', '暂时无法获取更新信息']);
});
