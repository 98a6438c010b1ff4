import { createHash } from 'node:crypto';
import {
  chmod,
  copyFile,
  lstat,
  mkdir,
  mkdtemp,
  readdir,
  readFile,
  rename,
  rm,
  stat,
  symlink,
  writeFile,
} from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { isNimbraTempName } from '../../common/paths';
import { atomicCopy, atomicWrite, caseOnlyRename, sameFile } from './atomic-write';

vi.mock('node:fs/promises', async (original) => {
  const real = await original<typeof import('node:fs/promises')>();
  return { ...real, copyFile: vi.fn(real.copyFile), mkdir: vi.fn(real.mkdir), rename: vi.fn(real.rename) };
});
vi.mock('node:timers/promises', () => ({ setTimeout: vi.fn(async () => {}) }));

const text = Buffer.from('新的一章');
let dir: string;
beforeEach(async () => {
  dir = await mkdtemp(join(tmpdir(), 'vellicor-'));
  vi.mocked(rename).mockClear();
  vi.mocked(wait).mockClear();
});
afterEach(() => rm(dir, { recursive: true }));

const failing = (code: string) => Object.assign(new Error(`${code}: rename`), { code });

it('writes a file into a missing folder and says what it wrote', async () => {
  const target = join(dir, '正文/第一卷/第1章.md');
  const written = await atomicWrite(target, text, { createOnly: true });
  expect(written).toMatchObject({ sha256: createHash('sha256').update(text).digest('hex'), size: 12 });
  expect(written.tmpName).toMatch(/^\.第1章\.md\.nimbra-[0-9a-f]{8}\.tmp$/);
  expect(isNimbraTempName(written.tmpName)).toBe(true);
  expect(await readdir(join(dir, '正文/第一卷'))).toEqual(['第1章.md']);
  expect(await readFile(target)).toEqual(text);
  if (process.platform !== 'win32') expect((await stat(target)).mode & 0o777).toBe(0o644 & ~process.umask());
});

it('writes into the root of a drive, which Windows refuses to make', async () => {
  vi.mocked(mkdir).mockRejectedValueOnce(failing('EPERM'));
  await atomicWrite(join(dir, 'a.md'), text);
  expect(await readFile(join(dir, 'a.md'))).toEqual(text);
});

it('copies over an earlier file, which stays when the disk is full', async () => {
  const [from, to] = [join(dir, '第1章.md'), join(dir, '导出.md')];
  await writeFile(from, text);
  await writeFile(to, '旧');
  vi.mocked(copyFile).mockImplementationOnce(async (_, path) => {
    await writeFile(path, text.subarray(0, 3));
    throw failing('ENOSPC');
  });
  await expect(atomicCopy(from, to)).rejects.toThrow('ENOSPC');
  expect(await readFile(to, 'utf8')).toBe('旧');
  await atomicCopy(from, to);
  expect(await readFile(to)).toEqual(text);
  expect(await readdir(dir)).toHaveLength(2);
});

it('takes the longest names that a disk takes', async () => {
  const name = `${'长'.repeat(84)}.md`;
  const { tmpName } = await atomicWrite(join(dir, name), text);
  expect(Buffer.byteLength(tmpName)).toBeLessThanOrEqual(255);
  expect(tmpName).toMatch(/^\.长+\.nimbra-[0-9a-f]{8}\.tmp$/);
  expect(await readdir(dir)).toEqual([name]);
});

it.runIf(process.platform !== 'win32')(
  'keeps a link of the bound folder, and who may read the file',
  async () => {
    const root = join(dir, 'book');
    await mkdir(root);
    for (const place of [root, dir]) await writeFile(join(place, '正文.md'), '旧', { mode: 0o600 });
    await chmod(join(root, '正文.md'), 0o660);
    await symlink('正文.md', join(root, '第1章.md'));
    await symlink('../正文.md', join(root, '外.md'));
    for (const name of ['第1章.md', '外.md']) await atomicWrite(join(root, name), text, { root });
    expect((await lstat(join(root, '第1章.md'))).isSymbolicLink()).toBe(true);
    expect(await readFile(join(root, '正文.md'))).toEqual(text);
    expect((await stat(join(root, '正文.md'))).mode & 0o777).toBe(0o660);
    expect(await readFile(join(dir, '正文.md'), 'utf8')).toBe('旧');
  },
);

it('creates no file over another', async () => {
  await writeFile(join(dir, 'a.md'), 'old');
  await expect(atomicWrite(join(dir, 'a.md'), text, { createOnly: true })).rejects.toMatchObject({
    code: 'FILE_EXISTS',
    message: '已存在同名文件：a.md',
  });
  expect(await readFile(join(dir, 'a.md'), 'utf8')).toBe('old');
});

it.each([
  ['EBUSY', [100, 300, 900], '文件正被其他程序占用，未写入（原文件未改动）'],
  ['EPERM', [100, 300, 900], '文件正被其他程序占用，未写入（原文件未改动）'],
  ['EACCES', [100, 300, 900], '替换文件失败：EACCES: rename'],
  ['ENOSPC', [], '替换文件失败：磁盘已满'],
])('keeps the old file when the rename ends with %s', async (code, delays, message) => {
  await writeFile(join(dir, 'a.md'), 'old');
  for (let attempt = 0; attempt <= delays.length; attempt++)
    vi.mocked(rename).mockRejectedValueOnce(failing(code));
  await expect(atomicWrite(join(dir, 'a.md'), text)).rejects.toMatchObject({ code: 'IO_ERROR', message });
  expect(vi.mocked(wait).mock.calls.map(([delay]) => delay)).toEqual(delays);
  expect(await readdir(dir)).toEqual(['a.md']);
  expect(await readFile(join(dir, 'a.md'), 'utf8')).toBe('old');
});

it('writes in the end when the file is free again', async () => {
  vi.mocked(rename).mockRejectedValueOnce(failing('EBUSY')).mockRejectedValueOnce(failing('EACCES'));
  await atomicWrite(join(dir, 'a.md'), text);
  expect(await readFile(join(dir, 'a.md'))).toEqual(text);
});

it('says why the temporary file could not be written', async () => {
  await writeFile(join(dir, 'a.md'), 'a file, no folder');
  const failure = { code: 'IO_ERROR', message: expect.stringMatching(/^写临时文件失败：E/) };
  await expect(atomicWrite(join(dir, 'a.md', 'b.md'), text)).rejects.toMatchObject(failure);
  await expect(atomicWrite(join(dir, 'n'.repeat(256), 'a.md'), text)).rejects.toMatchObject(failure);
});

it.each(['EACCES', 'EROFS'])('says of a folder that refuses (%s) what its owner can mend', async (code) => {
  vi.mocked(mkdir).mockRejectedValueOnce(failing(code));
  await expect(atomicWrite(join(dir, 'a.md'), text)).rejects.toMatchObject({
    code: 'IO_ERROR',
    message: '写临时文件失败：没有写入权限，文件夹可能是只读的',
  });
});

it('renames where only the case changes, also when the old spelling sticks', async () => {
  const [from, to] = [join(dir, 'readme.md'), join(dir, 'README.md')];
  await writeFile(from, 'text');
  await caseOnlyRename(from, to);
  expect(await readdir(dir)).toEqual(['README.md']);

  // A file system that ignores case takes the first rename for done, and finds the file under either name.
  const real = await vi.importActual<typeof import('node:fs/promises')>('node:fs/promises');
  vi.mocked(rename).mockResolvedValueOnce();
  vi.mocked(rename).mockImplementationOnce((_, between) => real.rename(to, between));
  await caseOnlyRename(to, from);
  expect(await readdir(dir)).toEqual(['readme.md']);
});

it('knows one file under two names', async () => {
  await mkdir(join(dir, 'a'));
  await mkdir(join(dir, 'b'));
  expect(await sameFile(join(dir, 'a'), join(dir, 'b/../a'))).toBe(true);
  expect(await sameFile(join(dir, 'a'), join(dir, 'b'))).toBe(false);
  expect(await sameFile(join(dir, 'c'), join(dir, 'c'))).toBe(false);
});
