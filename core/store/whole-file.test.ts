import { mkdtempSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { Sqlite } from './sqlite';
import { replaceFileSync } from './whole-file';

vi.mock('node:fs', async (original) => {
  const real = await original<typeof import('node:fs')>();
  return { ...real, renameSync: vi.fn(real.renameSync) };
});

let dir: string;
beforeEach(() => {
  dir = mkdtempSync(join(tmpdir(), 'vellicor-'));
});
afterEach(() => rmSync(dir, { recursive: true }));

/** As a virus scanner of Windows does with a file that it has just seen for the first time. */
const holdOnce = () =>
  vi.mocked(renameSync).mockImplementationOnce(() => {
    throw Object.assign(new Error('EPERM: operation not permitted, rename'), { code: 'EPERM' });
  });

it('replaces a file that another program holds for a moment', () => {
  const file = join(dir, 'credentials');
  writeFileSync(file, 'old');
  holdOnce();
  replaceFileSync(file, Buffer.from('new'));
  expect(readFileSync(file, 'utf8')).toBe('new');
  expect(readdirSync(dir)).toEqual(['credentials']);
});

it('writes the database back although its new image is held for a moment', async () => {
  const sqlite = await Sqlite.open(dir);
  sqlite.run("INSERT INTO settings (key, value) VALUES ('theme', '1')");
  holdOnce();
  await sqlite.save();
  const other = await Sqlite.open(dir);
  expect(other.all('SELECT key FROM settings')).toEqual([{ key: 'theme' }]);
});
