import fs, { mkdirSync, mkdtempSync, rmSync, symlinkSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test, vi } from 'vitest';
import { realPath, realPathSync } from './real-path';

const codes = vi.hoisted(() => ({ next: '' }));
vi.mock('node:fs/promises', () => ({
  realpath: async () => {
    throw Object.assign(new Error(codes.next), { code: codes.next });
  },
}));

const base = fs.realpathSync(mkdtempSync(join(tmpdir(), 'real-path-')));
afterAll(() => rmSync(base, { recursive: true }));

test('a link is followed on a disk that the system cannot say it of; any other failure stays one', async () => {
  const [disk, link] = [join(base, 'disk'), join(base, 'link')];
  mkdirSync(disk);
  symlinkSync(disk, link, 'junction');
  const native = vi.spyOn(fs.realpathSync, 'native').mockImplementation(() => {
    throw Object.assign(new Error(codes.next), { code: codes.next });
  });
  codes.next = 'EISDIR';
  expect([await realPath(link), realPathSync(link)]).toEqual([disk, disk]);
  codes.next = 'EACCES';
  await expect(realPath(link)).rejects.toThrow('EACCES');
  expect(() => realPathSync(link)).toThrow('EACCES');
  native.mockRestore();
});
