import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, parse } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { isDeviceName } from '../../common/paths';
import { resolveSafe } from './resolve-safe';

const base = mkdtempSync(join(tmpdir(), 'resolve-'));
const root = join(base, 'book');

beforeAll(() => {
  for (const dir of ['book/卷一', 'book/.nimbra', 'elsewhere', 'book-2'])
    mkdirSync(join(base, dir), { recursive: true });
  writeFileSync(join(base, 'elsewhere/secret.md'), '');
  symlinkSync(join(base, 'elsewhere'), join(root, 'out'));
  symlinkSync(join(base, 'elsewhere/missing.md'), join(root, 'broken.md'));
  symlinkSync(join(root, '卷一'), join(root, 'in'));
  symlinkSync(join(root, '.nimbra'), join(root, 'keys'));
  symlinkSync(root, join(base, 'linked-book'));
});
afterAll(() => rmSync(base, { recursive: true, force: true }));

test.each([
  ['卷一/第001章.md', '卷一/第001章.md'],
  ['/卷一\\第001章.md/', '卷一/第001章.md'],
  ['新卷/更深/第002章.md', '新卷/更深/第002章.md'],
  ['in/第001章.md', 'in/第001章.md'],
  ['卷一/.nimbra/x', '卷一/.nimbra/x'],
  ['.nimbra-notes/x', '.nimbra-notes/x'],
])('%s lies in the folder', async (path, rel) => {
  expect(await resolveSafe({ root }, path)).toMatchObject({ rel, abs: join(root, rel) });
});

test.each([
  ['', '非法路径：路径为空'],
  [undefined, '非法路径：路径为空'],
  ['卷一/../../elsewhere/secret.md', '非法路径：禁止路径穿越（..）'],
  ['C:/Windows', '非法路径：名称含禁用字符：C:'],
  ['out/secret.md', '路径经符号链接越出了绑定的文件夹'],
  ['out/not/there/yet.md', '路径经符号链接越出了绑定的文件夹'],
  ['broken.md', '路径经符号链接越出了绑定的文件夹'],
  ['.nimbra/agent.env', '非法路径：.nimbra 由应用自己管理'],
  ['.NIMBRA/new.sh', '非法路径：.nimbra 由应用自己管理'],
  ['.nimbra. /agent.env', '非法路径：.nimbra 由应用自己管理'],
  ['keys/agent.env', '非法路径：.nimbra 由应用自己管理'],
])('%s is refused', async (path, message) => {
  await expect(resolveSafe({ root }, path)).rejects.toMatchObject({ code: 'PATH_OUTSIDE_ROOT', message });
});

test('a folder bound through a link, and one that is not there, still hold their own files', async () => {
  const linked = join(base, 'linked-book');
  expect((await resolveSafe({ root: linked }, '卷一/a.md')).abs).toBe(join(linked, '卷一/a.md'));
  const missing = join(base, 'unplugged');
  expect((await resolveSafe({ root: missing }, 'a.md')).abs).toBe(join(missing, 'a.md'));
  const drive = parse(base).root;
  expect((await resolveSafe({ root: drive }, 'tmp')).abs).toBe(join(drive, 'tmp'));
});

test('Windows gets no name that only this application could open again', async () => {
  const platform = Object.getOwnPropertyDescriptor(process, 'platform')!;
  Object.defineProperty(process, 'platform', { value: 'win32' });
  try {
    for (const path of ['卷一./a.md', '卷一 /a.md', '卷一/等你...', '卷一/con.md']) {
      await expect(resolveSafe({ root }, path)).rejects.toMatchObject({ code: 'PATH_OUTSIDE_ROOT' });
    }
    expect((await resolveSafe({ root }, '卷一/等你... .md')).rel).toBe('卷一/等你... .md');
  } finally {
    Object.defineProperty(process, 'platform', platform);
  }
});

test('device names of Windows', () => {
  const names = ['NUL', 'con.md', 'aux .txt', 'COM1', 'lpt¹.log', 'nulls', 'com.md', 'console', '第con章'];
  expect(names.filter(isDeviceName)).toEqual(['NUL', 'con.md', 'aux .txt', 'COM1', 'lpt¹.log']);
});
